import { rmSync } from "node:fs";
import { clamp, oneLine } from "../../shared/values/index.ts";
import { isDamage, type LegalArticleRows, type ScoredLegalArticle } from "../store/index.ts";
import { tokenize } from "../words/index.ts";
import { installedLegalKnowledgePack } from "./pack-state.ts";
import { isSearchable, readPackVersion, searchDatabasePath, withArticles } from "./search-database.ts";

const MAX_QUERY_CHARS = 240;
const DEFAULT_TOP_K = 8;
const MAX_TOP_K = 20;
const MIN_CANDIDATES = 20;
const EXCERPT_CHARS = 800;

/** For the model, which must not take a missing pack for an empty result. */
const NOT_READY_ADVICE =
  "The law texts are not available on this computer. They come with the official legal counsel character, which can only be chosen with the online service. Say so, and cite nothing as coming from this pack.";

export type LegalSearchResult = Omit<ScoredLegalArticle, "text"> & { readonly excerpt: string };

export type LegalSearchAnswer = { readonly results: readonly LegalSearchResult[] } & (
  | { readonly ok: true; readonly packVersion: string }
  | { readonly ok: false; readonly error: string; readonly detail?: string }
);

const refusal = (error: string): LegalSearchAnswer => ({ ok: false, error, results: [] });
const notReady = (): LegalSearchAnswer => ({
  ok: false,
  error: "LEGAL_KB_NOT_READY",
  detail: NOT_READY_ADVICE,
  results: [],
});

/** For the tool broker. It searches what the main process has installed and built, and asks no service. */
export async function searchLegalKnowledge(
  rootDir: string,
  request: { readonly query: string; readonly topK?: number | undefined },
): Promise<LegalSearchAnswer> {
  const query = oneLine(request.query);
  if (query.length > MAX_QUERY_CHARS) return refusal("LEGAL_KB_QUERY_TOO_LONG");
  if (tokenize(query).length === 0) return refusal("LEGAL_KB_QUERY_REQUIRED");
  const packPath = installedLegalKnowledgePack(rootDir)?.path;
  if (!packPath) return notReady();
  const packVersion = readPackVersion(packPath);
  if (!packVersion) return refusal("LEGAL_KB_MANIFEST_INVALID");
  if (!(await isSearchable(packPath))) return notReady();
  const limit = clamp(request.topK || DEFAULT_TOP_K, 1, MAX_TOP_K);
  try {
    const found = await withArticles(packPath, (rows) => findArticles(rows, query, limit));
    return { ok: true, packVersion, results: found.map(resultOf) };
  } catch (error) {
    if (!isDamage(error)) throw error;
    // Damage deep in the file shows only now. Without the file, the next turn builds it again.
    rmSync(searchDatabasePath(packPath), { force: true });
    return notReady();
  }
}

/** Articles that hold the query word for word win over those that only share words with it. */
function findArticles(rows: LegalArticleRows, query: string, limit: number): ScoredLegalArticle[] {
  const ranked = rows.matchingAny(tokenize(query), Math.max(4 * limit, MIN_CANDIDATES));
  const candidates = ranked.length > 0 ? ranked : rows.containing(query, limit);
  const exact = candidates.filter(({ title, article, text }) => `${title}${article}${text}`.includes(query));
  return (exact.length > 0 ? exact : candidates).slice(0, limit);
}

const resultOf = ({ text, ...facts }: ScoredLegalArticle): LegalSearchResult => ({
  ...facts,
  excerpt: oneLine(text).slice(0, EXCERPT_CHARS),
});
