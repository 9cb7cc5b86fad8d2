import { writeFileSync } from "node:fs";
import path from "node:path";
import { scratchFolder } from "../../../base/testing/index.ts";

export const BASE = "https://oa.example.test";

interface Exchange {
  readonly type?: string;
  readonly status?: number;
  readonly headers?: Record<string, string>;
  /** A text is sent as a form, anything else as JSON. */
  readonly sent?: unknown;
  /** A text stays as it is. */
  readonly answer?: unknown;
  readonly content?: object;
}

/** `request` is "METHOD address", the address relative to `BASE`. */
export function harEntry(request: string, exchange: Exchange = {}) {
  const { type = "xhr", status = 200, headers = {}, sent, answer, content } = exchange;
  const [method, url = ""] = request.split(" ");
  const bodyOf = (value: unknown, mimeType: string) =>
    typeof value === "string"
      ? { text: value, mimeType }
      : { text: JSON.stringify(value), mimeType: "application/json" };
  return {
    _resourceType: type,
    request: {
      method,
      url: new URL(url, BASE).href,
      headers: Object.entries(headers).map(([name, value]) => ({ name, value })),
      postData: bodyOf(sent, "application/x-www-form-urlencoded"),
    },
    response: { status, content: { ...bodyOf(answer, "text/html"), ...content } },
  };
}

/** A new file with the value as indented JSON. */
export function jsonFile(value: unknown): string {
  const file = path.join(scratchFolder(), "file.json");
  writeFileSync(file, JSON.stringify(value, null, 1));
  return file;
}

export const harFile = (...entries: object[]) => jsonFile({ log: { pages: [{ id: "entries" }], entries } });
