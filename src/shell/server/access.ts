import type { IncomingMessage } from "node:http";
import { isSameSecret } from "../loopback/index.ts";

/** The page's lasting address: the browser maps it to whatever port the server got, so local storage stays. */
export const PAGE_HOST = "workbench.localhost";
export const PAGE_ORIGIN = `http://${PAGE_HOST}`;
export const SECRET_COOKIE = "shell-secret";

type RequestHead = Pick<IncomingMessage, "method" | "headers">;

/** The status that turns a request away, or null for one of the shell's own page. */
export function refuseRequest(
  request: RequestHead,
  secret: string,
  isSocket = false,
): 403 | 405 | 413 | null {
  const { host, origin, cookie } = request.headers;
  if (host !== PAGE_HOST || !holdsSecret(cookie, secret)) return 403;
  if (origin === undefined ? isSocket : origin !== PAGE_ORIGIN) return 403;
  if (request.method !== "GET" && (isSocket || request.method !== "HEAD")) return 405;
  if (request.headers["transfer-encoding"] || Number(request.headers["content-length"] ?? 0) !== 0)
    return 413;
  return null;
}

function holdsSecret(cookies: string | undefined, secret: string): boolean {
  const prefix = `${SECRET_COOKIE}=`;
  const given = cookies?.split("; ").find((cookie) => cookie.startsWith(prefix));
  return given !== undefined && isSameSecret(given.slice(prefix.length), secret);
}
