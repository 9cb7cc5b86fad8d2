import { createReadStream } from "node:fs";
import { isUrl } from "../../../../shared/addresses/index.ts";
import {
  fieldsOf,
  isPlainRecord,
  numberOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../../../shared/values/index.ts";
import { isSecretParameter } from "../common/secrets.ts";
import { ASSET_URL } from "../scan/vocabulary.ts";
import { EntrySplitter } from "./entry-splitter.ts";

export interface Body {
  readonly text: string;
  readonly mimeType: string;
}

/** One that signs the request in, as far as its name or value can tell. */
interface SecretParameter {
  readonly name: string;
  /** In our own recordings its digest. */
  readonly value: string;
  readonly in: "query" | "body";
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
  readonly secretParameters: readonly SecretParameter[];
  /**
   * Of a request that a click has caused: the numbers that its form held when the page was first shown. Scripts may have
   * changed them since, as that of the list's page.
   */
  readonly atFirst?: Readonly<Record<string, string>> | undefined;
}

const PAGE_PART = /^(?:image|font|audio|video)\/|css|javascript|ecmascript/i;

/** Pages load their icons, styles and parts by script too. They are no data of the system. */
export const isPagePart = ({ url, responseBody: { mimeType } }: HarEntry) =>
  PAGE_PART.test(mimeType) || ASSET_URL.test(url);

/** No digest of a password is kept: it could be found by trying. */
const NAMES_PASSWORD = /pass|pwd/i;

/** Of the query, and of a form or the top of a JSON object. */
export function secretParametersOf(url: string, { text, mimeType }: Body): SecretParameter[] {
  const json = Object.entries(fieldsOf(parseJson(text)));
  const isForm = json.length === 0 && mimeType.includes("x-www-form-urlencoded");
  const inBody = isForm ? [...new URLSearchParams(text)] : json;
  return [
    ...[...(isUrl(url) ? new URL(url).searchParams : [])].map((pair) => ({
      pair,
      in: "query" as const,
    })),
    ...inBody.map((pair) => ({ pair, in: "body" as const })),
  ].flatMap(({ pair: [name, value], in: place }) =>
    typeof value === "string" && value && isSecretParameter(name, value) && !NAMES_PASSWORD.test(name)
      ? { name, value, in: place }
      : [],
  );
}

function recordedSecretsOf(stored: unknown): SecretParameter[] {
  return recordsOf(stored).map((one) => ({
    name: textOf(one.name),
    value: textOf(one.value),
    in: one.in === "body" ? "body" : "query",
  }));
}

function bodyOf(stored: unknown): Body {
  const { text, mimeType } = fieldsOf(stored);
  return { text: textOf(text), mimeType: textOf(mimeType) };
}

function entryOf(stored: unknown): HarEntry {
  const { request, response, _resourceType, _secretParameters, _atFirst } = fieldsOf(stored);
  const { url, method, headers, postData } = fieldsOf(request);
  const { status, content } = fieldsOf(response);
  const pairs = Array.isArray(headers)
    ? recordsOf(headers).map(({ name, value }) => [name, value])
    : Object.entries(fieldsOf(headers));
  const requestBody = bodyOf(postData);
  return {
    url: textOf(url),
    method: textOf(method).toUpperCase(),
    headers: pairs.map(([name, value]) => ({ name: textOf(name).trim(), value: textOf(value) })),
    requestBody,
    status: numberOf(status),
    responseBody: bodyOf(content),
    isBase64: textOf(fieldsOf(content).encoding).toLowerCase() === "base64",
    resourceType: textOf(_resourceType).toLowerCase(),
    secretParameters: _secretParameters
      ? recordedSecretsOf(_secretParameters)
      : secretParametersOf(textOf(url), requestBody),
    atFirst: isPlainRecord(_atFirst)
      ? Object.fromEntries(Object.entries(_atFirst).map(([name, value]) => [name, textOf(value)]))
      : undefined,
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
