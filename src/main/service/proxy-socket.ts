import { WebSocket } from "ws";
import { mayUseProxy } from "./proxy-fetch.ts";

interface SocketOptions {
  readonly headers?: Record<string, string>;
  /** For proxy and handshake together. */
  readonly handshakeMs: number;
}

/** A WebSocket that is still connecting, by the way that `proxyAwareFetch` would take. It closes after every error. */
export async function proxyAwareSocket(
  url: string,
  { headers, handshakeMs }: SocketOptions,
): Promise<WebSocket> {
  const closed = new AbortController();
  const socket = new WebSocket(url, { headers, agent: await tunnelFor(url, closed.signal) });
  // The library's own time limit begins only when a proxy has answered.
  const deadline = setTimeout(() => socket.terminate(), handshakeMs).unref();
  socket.on("open", () => clearTimeout(deadline));
  socket.on("error", () => undefined);
  socket.on("close", () => {
    clearTimeout(deadline);
    closed.abort();
  });
  return socket;
}

/** The proxy that the environment names for a server; undefined without one. */
export async function proxyFor(url: string): Promise<string | undefined> {
  if (!mayUseProxy(url)) return undefined;
  const { getProxyForUrl } = await import("proxy-from-env");
  // As for requests, the proxy of http also serves https when that has none.
  return [url.replace(/^ws/, "http"), url.replace(/^(?:ws|http)s?/, "http")]
    .map((address) => getProxyForUrl(address))
    .find((address) => address.startsWith("http"));
}

async function tunnelFor(url: string, signal: AbortSignal) {
  const proxy = await proxyFor(url);
  if (!proxy) return undefined;
  const { HttpsProxyAgent } = await import("https-proxy-agent");
  return new HttpsProxyAgent(proxy, { signal });
}
