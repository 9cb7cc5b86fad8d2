import type { Db } from "../db/index.ts";

/** One article of a law, as the legal knowledge pack has it. */
export interface LegalArticle {
  readonly id: string;
  readonly title: string;
  /** Its label within the law. */
  readonly article: string;
  readonly text: string;
  readonly sourcePath: string;
  readonly category: string;
  readonly verified: string;
  readonly verifiedNote: string;
  readonly authority: string;
  readonly promulgatedAt: string;
  readonly effectiveAt: string;
}

/** The lower the score, the better the match. */
export type ScoredLegalArticle = LegalArticle & { readonly score: number };

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS articles (
    id TEXT PRIMARY KEY, title TEXT NOT NULL, article TEXT NOT NULL, text TEXT NOT NULL,
    source_path TEXT NOT NULL, category TEXT NOT NULL, verified TEXT NOT NULL, verified_note TEXT NOT NULL,
    authority TEXT NOT NULL, promulgated_at TEXT NOT NULL, effective_at TEXT NOT NULL
  );
  CREATE VIRTUAL TABLE IF NOT EXISTS articles_fts USING fts5(article_id UNINDEXED, search_text);
  CREATE TABLE IF NOT EXISTS legal_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);`;

const COLUMNS = `id, title, article, text, source_path AS sourcePath, category, verified,
  verified_note AS verifiedNote, authority, promulgated_at AS promulgatedAt, effective_at AS effectiveAt`;

/** The search database of one version of the pack. It is made from the pack's files, so it has no migrations. */
export class LegalArticleRows {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
    db.exec(SCHEMA);
  }

  isBuilt(): boolean {
    return this.#db.get("SELECT 1 FROM legal_meta WHERE key = 'built' AND value = '1'") !== undefined;
  }

  markBuilt(): void {
    this.#db.run("INSERT OR REPLACE INTO legal_meta (key, value) VALUES ('built', '1')");
  }

  clear(): void {
    this.#db.exec("DELETE FROM articles_fts; DELETE FROM articles;");
  }

  /** In one transaction. Throws for an id that is there already. */
  add(articles: readonly LegalArticle[], searchTextOf: (article: LegalArticle) => string): void {
    this.#db.transaction(() => {
      for (const row of articles) {
        this.#db.run(
          "INSERT INTO articles VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
          ...[row.id, row.title, row.article, row.text, row.sourcePath, row.category, row.verified],
          ...[row.verifiedNote, row.authority, row.promulgatedAt, row.effectiveAt],
        );
        this.#db.run("INSERT INTO articles_fts VALUES (?, ?)", row.id, searchTextOf(row));
      }
    })();
  }

  /** Best first. A token is quoted, so that none is taken for an operator. */
  matchingAny(tokens: readonly string[], limit: number): ScoredLegalArticle[] {
    return this.#db.all<ScoredLegalArticle>(
      `SELECT ${COLUMNS}, bm25(articles_fts) AS score FROM articles_fts JOIN articles ON id = article_id
       WHERE articles_fts MATCH ? ORDER BY score LIMIT ?`,
      tokens.map((token) => `"${token.replaceAll('"', '""')}"`).join(" OR "),
      limit,
    );
  }

  containing(text: string, limit: number): ScoredLegalArticle[] {
    const part = text.toLowerCase();
    return this.#db.all<ScoredLegalArticle>(
      `SELECT ${COLUMNS}, 0 AS score FROM articles
       WHERE instr(lower(title), ?) OR instr(lower(article), ?) OR instr(lower(text), ?) LIMIT ?`,
      ...[part, part, part, limit],
    );
  }
}
