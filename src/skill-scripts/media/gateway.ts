/* The product's own media gateway: where it is, and how its answers, which have no fixed form, are searched. */
import path from "node:path";
import { isLoopbackUrl, isUrl } from "../../shared/addresses/index.ts";
import type { GeneratedMediaKind } from "../../shared/generated-media/index.ts";
import { fieldsOf, isPlainRecord } from "../../shared/values/index.ts";
import { baseSetting, type Environment, setting, textAt, valuesAt } from "../base/index.ts";
import { type AdapterContext, type AdapterResult, type InlineMedia, unusableAnswer } from "./provider.ts";

/**
 * Lets downloadHeaders check the addresses of every kind, not just the one being made.
 */
const KINDS: readonly GeneratedMediaKind[] = ["image", "video", "speech"];
const SHARED_BASES = ["TOVIX_MEDIA_BASE_URL", "TOVIX_GPU_BASE_URL"];

export const URL_MEMBERS = ["url", "result_url", "public_url", "download_url", "file_url", "file"];
export const BASE64_MEMBERS = ["b64_json", "base64", "data_base64"];

/**
 * Only types whose second half is not the usual file extension; `image/png` needs no entry and
 * gives `png`.
 */
const EXTENSION_OF_SUBTYPE: Readonly<Record<string, string>> = {
  "image/jpeg": "jpg",
  "video/quicktime": "mov",
  "audio/mpeg": "mp3",
};

/**
 * For speech and `BASE_URL` this gives four names: `TOVIX_MEDIA_SPEECH_BASE_URL`,
 * `TOVIX_MEDIA_TTS_BASE_URL` and the same two with `GPU`.
 */
function variablesOf(kind: GeneratedMediaKind, suffix: string): string[] {
  const names = kind === "speech" ? ["SPEECH", "TTS"] : [kind.toUpperCase()];
  return ["MEDIA", "GPU"].flatMap((family) => names.map((name) => `TOVIX_${family}_${name}_${suffix}`));
}

export const gatewayKey = (env: Environment) => setting(env, "TOVIX_MEDIA_API_KEY", "TOVIX_GPU_API_KEY");

/** Empty when no gateway is set for this kind of media. */
export function gatewayEndpoint({ env, kind }: AdapterContext): string {
  const ownBase = baseSetting(env, ...variablesOf(kind, "BASE_URL"));
  const sharedBase = baseSetting(env, ...SHARED_BASES);
  // From the most specific to the most general. A full endpoint is used unchanged, a base for one
  // kind gets `/generate`, and the shared base also needs the kind: for video it gets
  // `/video/generate`.
  return (
    setting(env, ...variablesOf(kind, "ENDPOINT")) ||
    (ownBase && `${ownBase}/generate`) ||
    (sharedBase && `${sharedBase}/${kind}/generate`)
  );
}

export const hasGateway = (context: AdapterContext) => Boolean(gatewayEndpoint(context));

export function requireGatewayEndpoint(context: AdapterContext): string {
  const endpoint = gatewayEndpoint(context);
  if (endpoint) return endpoint;
  const variable = `TOVIX_MEDIA_${context.kind.toUpperCase()}`;
  throw new Error(
    `Missing ${variable}_ENDPOINT or ${variable}_BASE_URL for Tovix GPU ${context.kind} generation.`,
  );
}

/** The gateway's key goes to the gateway alone, whatever address an answer names. */
export function downloadHeaders(url: string, env: Environment): Record<string, string> {
  const key = gatewayKey(env);
  // An answer may also name a plain file path. What is no address must stop here, because `new
  // URL` throws on text it cannot parse.
  if (!key || !isUrl(url)) return {};
  const { origin, pathname, protocol } = new URL(url);
  // Origins are compared whole, so the same host under another scheme or port does not count as
  // the gateway.
  const isGateway = KINDS.flatMap((kind) => [
    ...variablesOf(kind, "ENDPOINT"),
    ...variablesOf(kind, "BASE_URL"),
  ])
    .concat(SHARED_BASES)
    .map((name) => setting(env, name))
    .some((address) => isUrl(address) && new URL(address).origin === origin);
  // A matching origin is not enough: the path must also lie in the gateway's media area.
  const needsKey = isGateway && /^https?:$/.test(protocol) && pathname.includes("/llm/media/tovix/");
  return needsKey ? { Authorization: `Bearer ${key}` } : {};
}

/** Walks lists, and records through `members` in that order. Each address counts once. */
export function collectUrls(answer: unknown, members: readonly string[]): string[] {
  // Text counts only as a web or file address or an absolute path, so an id or status under one of
  // the members is ignored.
  const walk = (value: unknown): string[] => {
    if (typeof value === "string")
      return /^(?:https?:\/\/|file:)/i.test(value) || path.isAbsolute(value) ? [value] : [];
    if (Array.isArray(value)) return value.flatMap(walk);
    return isPlainRecord(value) ? valuesAt(value, ...members).flatMap(walk) : [];
  };
  return [...new Set(walk(answer))];
}

/** From data addresses or plain base64. What decodes to nothing is dropped. */
export function decodeInline(values: readonly unknown[], plainExtension: string): InlineMedia[] {
  return values.flatMap((value) => {
    if (typeof value !== "string") return [];
    // For `data:image/jpeg;base64,` followed by data, the head is cut off and the extension
    // becomes `jpg`. Plain base64 has no head, so all of it is decoded and `plainExtension`
    // applies.
    const [head = "", type = "", subtype] = /^data:(\w+\/([\w+-]+))[^,]*;base64,/i.exec(value) ?? [];
    const data = Buffer.from(value.slice(head.length), "base64");
    const ext = EXTENSION_OF_SUBTYPE[type.toLowerCase()] ?? subtype?.toLowerCase() ?? plainExtension;
    return data.length ? [{ data, ext }] : [];
  });
}

/** The pictures or clips of an answer that came from `endpoint`. Throws when it holds none. */
export function readGatewayAnswer(answer: unknown, endpoint: string, context: AdapterContext): AdapterResult {
  const { kind } = context;
  // Looks under every member at every depth, unlike the search for addresses, which follows the
  // listed names only.
  const inlineTexts = (value: unknown): unknown[] => {
    const children = Array.isArray(value) ? value : Object.values(fieldsOf(value));
    return [...valuesAt(value, `${kind}_base64`, ...BASE64_MEMBERS), ...children.flatMap(inlineTexts)];
  };
  const containers = ["output", "data", "result", "results", `${kind}s`, "files"];
  // Containers come last, so an address directly on a record precedes those nested deeper. In `{
  // output: { video_url } }` the walk enters `output` and finds `video_url` there.
  const urls = collectUrls(answer, [`${kind}_url`, kind, ...URL_MEMBERS, ...containers]);
  const buffers = decodeInline(inlineTexts(answer), kind === "image" ? "png" : "mp4");
  if (!urls.length && !buffers.length)
    throw unusableAnswer(
      context,
      answer,
      `Tovix GPU ${kind} generation returned no ${kind} URL or ${kind} bytes.`,
    );
  const taskId = textAt(answer, "task_id", "id", "output.task_id");
  // `isLocal` tells where the endpoint runs, not where the returned addresses point.
  return { taskId, urls, buffers, isLocal: isLoopbackUrl(endpoint) };
}
