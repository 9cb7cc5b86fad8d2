import { createReadStream } from "node:fs";
import { fieldsOf, numberOf, recordsOf, textOf } from "../../../../shared/values/index.ts";
import { EntrySplitter } from "./entry-splitter.ts";

export interface Body {
  readonly text: string;
  readonly mimeType: string;
}

/** One request with its answer, as far as learning reads them. */
export interface HarEntry {
  readonly url: string;
  /** In upper case. */
  readonly method: string;
  readonly headers: readonly { readonly name: string; readonly value: string }[];
  readonly requestBody: Body;
  /** Null without an answer. */
  readonly status: number | null;
  readonly responseBody: Body;
  readonly isBase64: boolean;
  /** In lower case; empty when the recorder names none. */
  readonly resourceType: string;
}

function bodyOf(stored: unknown): Body {
  const { text, mimeType } = fieldsOf(stored);
  return { text: textOf(text), mimeType: textOf(mimeType) };
}

function entryOf(stored: unknown): HarEntry {
  const { request, response, _resourceType } = fieldsOf(stored);
  const { url, method, headers, postData } = fieldsOf(request);
  const { status, content } = fieldsOf(response);
  const pairs = Array.isArray(headers)
    ? recordsOf(headers).map(({ name, value }) => [name, value])
    : Object.entries(fieldsOf(headers));
  return {
    url: textOf(url),
    method: textOf(method).toUpperCase(),
    headers: pairs.map(([name, value]) => ({ name: textOf(name).trim(), value: textOf(value) })),
    requestBody: bodyOf(postData),
    status: numberOf(status),
    responseBody: bodyOf(content),
    isBase64: textOf(fieldsOf(content).encoding).toLowerCase() === "base64",
    resourceType: textOf(_resourceType).toLowerCase(),
  };
}

/** Holds one entry at a time. False for JSON without a list of entries; rejects for a file that is no JSON. */
export async function forEachHarEntry(
  file: string,
  visit: (entry: HarEntry) => void | Promise<void>,
): Promise<boolean> {
  const splitter = new EntrySplitter();
  for await (const chunk of createReadStream(file, { highWaterMark: 1024 * 1024 }))
    for (const text of splitter.take(chunk)) await visit(entryOf(JSON.parse(text)));
  const { log } = fieldsOf(JSON.parse(splitter.end().replace(/^\uFEFF/, "")));
  return Array.isArray(fieldsOf(log).entries);
}
