import path from "node:path";
import { fieldsOf, recordsOf } from "../../../../shared/values/index.ts";
import {
  type AuthRecipe,
  authRecipePathOf,
  isUrlAllowed,
  onlyReads,
  type ParameterRule,
  type RefreshCandidate,
  routeOf,
  type StorageState,
  storageStateOf,
} from "../../../../shared/web-systems/index.ts";
import { jsonProgram, printJson, readJsonFile, writeJsonFile } from "../../../base/index.ts";
import { isSensitiveName, type ScanDocument } from "../../model/index.ts";
import { stripQuery } from "../common/addresses.ts";
import { fileOf, mayOpen, SCOPE_FLAGS, type Scope, scopeOf } from "../common/scope.ts";
import { namesSignIn, withoutSecrets } from "../common/secrets.ts";
import { firstOfEach } from "../common/texts.ts";
import { OWNER_ONLY } from "../common/work-files.ts";
import { readablePages } from "../scan/scan-document.ts";
import { forEachHarEntry, type HarEntry } from "../traffic/har.ts";
import { headerSources, type LearnedHeaderRule, storageEntries } from "./header-source.ts";

interface Unresolved {
  readonly name: string;
  readonly reason: string;
}

/** `auth-recipe.json`. It names sources and formats, and holds no value. */
export interface LearnedAuthRecipe extends AuthRecipe, Scope {
  readonly schemaVersion: 1;
  readonly cookies: { readonly mode: "storage-state"; readonly inject: true };
  readonly unresolvedHeaders: readonly Unresolved[];
  readonly unresolvedParameters: readonly Unresolved[];
  readonly notes: readonly string[];
}

const SET_BY_CLIENT = /^(?:cookie|user-agent|host|:.*)$/i;

/** The executor calls a candidate unasked, so none may end the session or change anything. */
function refreshCandidateOf({ url, method, resourceType }: HarEntry, { baseUrl }: Scope) {
  const candidate = { method: method || "GET", endpoint: stripQuery(url), source: "har" };
  const isCall = ["xhr", "fetch", ""].includes(resourceType) && ["GET", "POST"].includes(candidate.method);
  const namesSession = /refresh|renew|token|session|auth/i.test(new URL(url).pathname);
  return isCall && namesSession && mayOpen(baseUrl, { url }) ? candidate : null;
}

/** The scan has opened it, since its link says what it shows. */
const isShownPage = ({ url, method, resourceType, status }: HarEntry) =>
  resourceType === "document" && method === "GET" && status === 200 && !onlyReads({ method, url });

/** As "pageToken" does. */
const NAMES_NEXT_PAGE = /page|next|cursor|continu/i;

const notFound = (name: string): Unresolved => ({ name, reason: "source-not-found-in-storage-state" });

const renews = ({ endpoint }: RefreshCandidate) => /refresh|renew/i.test(new URL(endpoint).pathname);

export async function learnAuthRecipe(
  session: StorageState,
  harFile: string,
  scope: Scope,
  pages: ScanDocument["pages"] = [],
): Promise<LearnedAuthRecipe> {
  const sources = headerSources(storageEntries(session));
  const rules = new Map<string, LearnedHeaderRule>();
  const parameterRules = new Map<string, LearnedHeaderRule & Pick<ParameterRule, "in">>();
  const unresolved = new Map<string, string>();
  const unresolvedParameters = new Map<string, string>();
  const candidates = new Map<string, RefreshCandidate>();
  const shownRoutes = new Set<string>();
  const addOnce = <Item>(items: Map<string, Item>, key: string, item: Item) =>
    items.has(key) || items.set(key, item);
  const learnFrom = (entry: HarEntry) => {
    if (!isUrlAllowed(entry.url, scope.allowedDomains)) return;
    for (const { name, value } of entry.headers.filter((header) => !SET_BY_CLIENT.test(header.name))) {
      const { rule, isKey } = sources.get(value) ?? {};
      if (!isKey && !namesSignIn(name)) continue;
      if (rule) addOnce(rules, JSON.stringify([name.toLowerCase(), rule]), { name, ...rule });
      else addOnce(unresolved, name.toLowerCase(), name);
    }
    for (const { name, value, in: place } of entry.secretParameters) {
      const { rule } = sources.get(value) ?? {};
      if (rule) addOnce(parameterRules, `${place} ${name}`, { name, in: place, ...rule });
      else if (isSensitiveName(name) && !NAMES_NEXT_PAGE.test(name))
        addOnce(unresolvedParameters, name, name);
    }
    if (isShownPage(entry)) shownRoutes.add(routeOf(withoutSecrets(entry.url)));
    const candidate = refreshCandidateOf(entry, scope);
    if (candidate) addOnce(candidates, `${candidate.method} ${candidate.endpoint}`, candidate);
  };
  if (harFile) await forEachHarEntry(harFile, learnFrom);
  return {
    schemaVersion: 1,
    ...scope,
    cookies: { mode: "storage-state", inject: true },
    headerRules: [...rules.values()],
    parameterRules: [...parameterRules.values()],
    unresolvedHeaders: [...unresolved.values()].map(notFound),
    unresolvedParameters: [...unresolvedParameters.values()].map(notFound),
    refreshCandidates: [...candidates.values()].sort(
      (left, right) => Number(renews(right)) - Number(renews(left)),
    ),
    shownRoutes: [...shownRoutes],
    shownCalls: firstOfEach(
      readablePages(pages).flatMap((page) => page.shownCalls ?? []),
      (call) => JSON.stringify(call),
    ),
    notes: [
      "No token values are stored in this recipe.",
      "The executor resolves header values from the local storageState at runtime.",
    ],
  };
}

export const writeAuthRecipe = jsonProgram(
  {
    usage:
      "Usage: learn_auth_recipe --storage-state <file> --base-url <url> [--har <file>] [--scan <file>] [--allow-domain <host>] [--allowlist <hosts>] [--out <file>]",
    values: ["storage-state", "har", "scan", ...SCOPE_FLAGS, "out"],
    failsInOneLine: true,
  },
  async (flags, terminal) => {
    const sessionFile = path.resolve(terminal.cwd, flags.required("storage-state"));
    const scope = scopeOf(flags);
    const session = storageStateOf(await readJsonFile(sessionFile));
    const scan = fieldsOf(await readJsonFile(fileOf(flags, "scan", terminal)).catch(() => null));
    const pages = recordsOf(scan.pages) as object[] as ScanDocument["pages"];
    const recipe = await learnAuthRecipe(session, fileOf(flags, "har", terminal), scope, pages);
    const out = fileOf(flags, "out", terminal) || authRecipePathOf(sessionFile);
    await writeJsonFile(out, recipe, OWNER_ONLY);
    printJson(terminal, {
      ok: true,
      out,
      headerRules: recipe.headerRules.length,
      unresolvedHeaders: recipe.unresolvedHeaders.length,
      refreshCandidates: recipe.refreshCandidates.length,
    });
  },
);
