import type { IncomingMessage, ServerResponse } from "node:http";
import { parseUrl } from "../../shared/addresses/index.ts";
import { MEDIA_SCHEMES } from "../media-address.ts";
import type { SchemeAnswer, ShellSchemes } from "../types.ts";
import { sendBytes, sendFile, sendStatus } from "./send-body.ts";

/** A picture that is opened as a document of its own may not act: it gets no scripts and no origin. */
const MEDIA_POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; sandbox";

type SchemeHandler = (url: URL) => Promise<SchemeAnswer>;

/** The application's own URL schemes, answered by the page's server. */
export class MediaSchemes implements ShellSchemes {
  readonly #handlers = new Map<string, SchemeHandler>();

  handle(scheme: string, handler: SchemeHandler): void {
    if (!MEDIA_SCHEMES.some((known) => known === scheme))
      throw new Error(`No scheme of the shell: ${scheme}`);
    if (this.#handlers.has(scheme)) throw new Error(`The scheme ${scheme} is served twice.`);
    this.#handlers.set(scheme, handler);
  }

  async serve(request: IncomingMessage, response: ServerResponse, address: string | null): Promise<void> {
    const url = address && parseUrl(address);
    const handler = url && this.#handlers.get(url.protocol.slice(0, -1));
    if (!handler) return sendStatus(response, 400, "Not an address of the application.");
    const answer = await handler(url);
    if (answer.status !== 200) return sendStatus(response, answer.status, answer.reason);
    const headers = {
      "Content-Type": mediaType(answer.mime),
      "Content-Security-Policy": MEDIA_POLICY,
      "Cache-Control": "isImmutable" in answer ? "private, max-age=31536000, immutable" : "no-cache",
    };
    if ("bytes" in answer) sendBytes(request, response, answer.bytes, headers);
    else await sendFile(request, response, answer.filePath, headers);
  }
}

/** Anything but media travels as plain bytes, so that no document or script comes out of a workspace. */
export function mediaType(mime: string): string {
  const plain = mime.split(";")[0]?.trim().toLowerCase() ?? "";
  const isMedia = /^(image|audio|video)\/[\w.+-]+$/.test(plain) || plain === "application/pdf";
  return isMedia ? plain : "application/octet-stream";
}
