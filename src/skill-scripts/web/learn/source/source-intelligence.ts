import path from "node:path";
import { clamp } from "../../../../shared/values/index.ts";
import { isUrlAllowed, type StorageState, storageStateOf } from "../../../../shared/web-systems/index.ts";
import { deliverJson, errorText, type Flags, jsonProgram, readJsonFile } from "../../../base/index.ts";
import { type FrontendSourceMap, fetchResource } from "../../model/index.ts";
import { fileOf, mayOpen, type Scope, scopeOf } from "../common/scope.ts";
import { withoutSecrets } from "../common/secrets.ts";
import { forEachHarEntry } from "../traffic/har.ts";
import { SourceAnalysis, type SourceLimits } from "./source-analysis.ts";

const MIB = 1024 * 1024;

const isScript = (url: string, mimeType: string) =>
  /javascript|ecmascript|text\/js\b/i.test(mimeType) || /\.m?js(?:[?#]|$)/i.test(url);

function limitsOf(flags: Flags): SourceLimits {
  const maxAssetBytes = clamp(flags.number("max-asset-bytes") || 2 * MIB, 1024, 10 * MIB);
  return {
    maxAssets: clamp(flags.number("max-assets") || 200, 1, 500),
    maxAssetBytes,
    maxTotalBytes: clamp(flags.number("max-total-bytes") || 200 * MIB, maxAssetBytes, 500 * MIB),
    maxHints: clamp(flags.number("max-hints") || 5000, 10, 20_000),
  };
}

/** The script, or the warning that says why there is none. */
async function fetchScript(url: string, scope: Scope, storageState: StorageState): Promise<Buffer | string> {
  const { ok, status, contentType, text, error } = await fetchResource(url, {
    allowedDomains: scope.allowedDomains,
    mayOpen: (target) => isScript(target, "") || mayOpen(scope.baseUrl, { url: target }),
    storageState,
    maxBytes: 32 * MIB,
  });
  const shownUrl = withoutSecrets(url);
  if (error) return `FETCH_JS_FAILED:${shownUrl}:${error}`;
  if (!ok) return `FETCH_JS_STATUS:${status}:${shownUrl}`;
  return !contentType || isScript(url, contentType) ? Buffer.from(text) : `FETCH_JS_NON_SCRIPT:${shownUrl}`;
}

export async function analyzeFrontendSourceFromHar(
  files: { readonly har: string; readonly session: string },
  scope: Scope,
  limits: SourceLimits,
): Promise<FrontendSourceMap> {
  const analysis = new SourceAnalysis(limits);
  const noteUnreadable = (error: unknown) =>
    void analysis.warnings.add(`STORAGE_STATE_UNREADABLE:${errorText(error)}`);
  const session = files.session && (await readJsonFile(files.session).then(storageStateOf, noteUnreadable));
  // A browser's own recording repeats each bundle for every page.
  const handled = new Set<string>();
  let fetchedCount = 0;
  await forEachHarEntry(
    files.har,
    async ({ url, resourceType, responseBody: { text, mimeType }, isBase64 }) => {
      const isOurs =
        isUrlAllowed(url, scope.allowedDomains) && (resourceType === "script" || isScript(url, mimeType));
      if (!isOurs || handled.has(url) || !analysis.admitsAnother()) return;
      if (isBase64 && text) return void analysis.warnings.add(`SKIPPED_BASE64:${withoutSecrets(url)}`);
      const script = text ? Buffer.from(text) : session && (await fetchScript(url, scope, session));
      if (!script) return;
      handled.add(url);
      if (typeof script === "string") return void analysis.warnings.add(script);
      if (!text) fetchedCount++;
      analysis.add(withoutSecrets(url), script);
    },
  );
  return analysis.map(scope, fetchedCount);
}

export const analyzeFrontendSource = jsonProgram(
  {
    usage:
      "Usage: frontend_source_intelligence --har <file> --base-url <url> --allow-domain <host> [--storage-state <file>] [--out <file>] [--max-assets <n>] [--max-asset-bytes <n>] [--max-total-bytes <n>] [--max-hints <n>]",
    values: [
      ...["har", "base-url", "allow-domain", "storage-state", "out"],
      ...["max-assets", "max-asset-bytes", "max-total-bytes", "max-hints"],
    ],
  },
  async (flags, terminal) => {
    const har = path.resolve(terminal.cwd, flags.required("har"));
    const scope = scopeOf(flags);
    flags.required("allow-domain");
    const session = fileOf(flags, "storage-state", terminal);
    const map = await analyzeFrontendSourceFromHar({ har, session }, scope, limitsOf(flags));
    await deliverJson(terminal, flags.text("out"), map);
  },
);
