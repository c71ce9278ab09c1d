/*
 * Asks GLib's default resolver for the proxies of an address and returns the first, passing a
 * cancelled token on to GLib.
 */
#include "core/platform/proxy.h"

#include <gio/gio.h>
#include <memory>

namespace aiselkwin_core::platform {

std::optional<std::string> system_proxy(std::string const& url, CancelToken const& token) {
    std::unique_ptr<GCancellable, decltype(&g_object_unref)> const cancellable(g_cancellable_new(),
                                                                               g_object_unref);
    std::stop_callback const on_cancel(token, [&] { g_cancellable_cancel(cancellable.get()); });
    std::unique_ptr<char*, decltype(&g_strfreev)> const found(
        g_proxy_resolver_lookup(g_proxy_resolver_get_default(), url.c_str(), cancellable.get(), nullptr),
        g_strfreev);
    // A cancelled lookup also returns null; without this check it would pass for unreadable
    // settings.
    throw_if_cancelled(token);
    if (!found || !*found) return std::nullopt;
    std::string proxy = *found;
    if (proxy.starts_with("direct:")) return "";
    if (proxy.starts_with("socks:")) proxy.replace(0, 5, "socks5h"); // the name travels to the proxy
    return proxy;
}

} // namespace aiselkwin_core::platform
