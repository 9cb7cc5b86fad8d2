/*
 * Builds official world books out of three JSON catalogues, frozen when the module loads. A row
 * gets its language from `localizeTemplate`, then its terse rules are widened into full entries
 * and joined with the scan policy under `canonical`. The policy belongs to the row and is the same
 * in each language, while the rules belong to the copy.
 */
import { deepFreeze } from "../../plain-data/index.ts";
import ADDITIONAL_WORLD_BOOK_TEMPLATES from "./additional-world-books.json" with { type: "json" };
import INDUSTRY_WORLD_BOOK_TEMPLATES from "./industry-world-books.json" with { type: "json" };
import {
  localizeTemplate,
  type TemplateLocaleCopy,
  type TemplateRow,
  type TemplateSummary,
} from "./template.ts";
import WORLD_BOOK_TEMPLATES from "./world-books.json" with { type: "json" };

interface Rule {
  readonly id: string;
  readonly title: string;
  readonly content: string;
  readonly constant?: boolean;
  readonly primaryKeys?: string[];
  readonly secondaryKeys?: string[];
}

interface WorldBookTemplateRow extends TemplateRow<TemplateLocaleCopy & { readonly entries: Rule[] }> {
  /**
   * `recursive` is replaced by false when the book is built; the other values pass through
   * unchanged.
   */
  readonly scanPolicy: {
    readonly scanDepthMessages: number;
    readonly includeParticipantNames: boolean;
    readonly tokenBudget: number;
    readonly recursive: boolean;
    readonly maxRecursionSteps: number;
  };
}

interface OfficialWorldBookSummary extends TemplateSummary {
  readonly entryCount: number;
}

interface OfficialWorldBookTemplate extends OfficialWorldBookSummary {
  readonly completion: "ready";
  readonly canonical: Pick<WorldBookTemplateRow, "scanPolicy"> & {
    readonly name: string;
    readonly entries: ReturnType<typeof bookEntry>[];
  };
}

const ALL_WORLD_BOOK_TEMPLATES: readonly WorldBookTemplateRow[] = deepFreeze([
  ...WORLD_BOOK_TEMPLATES,
  ...ADDITIONAL_WORLD_BOOK_TEMPLATES,
  ...INDUSTRY_WORLD_BOOK_TEMPLATES,
]);

export function listOfficialWorldBooks(locale?: string | null): OfficialWorldBookSummary[] {
  return ALL_WORLD_BOOK_TEMPLATES.map((row) => {
    // The whole book is built and then stripped, so `entryCount` comes from the same entries that
    // the lookup returns.
    const { completion, canonical, ...summary } = localizedWorldBook(row, locale);
    return summary;
  });
}

export function getOfficialWorldBook(id: unknown, locale?: string | null): OfficialWorldBookTemplate | null {
  const row = ALL_WORLD_BOOK_TEMPLATES.find((candidate) => candidate.id === id);
  return row ? localizedWorldBook(row, locale) : null;
}

function localizedWorldBook(row: WorldBookTemplateRow, locale?: string | null): OfficialWorldBookTemplate {
  const { item, content } = localizeTemplate(row, locale);
  const entries = content.entries.map(bookEntry);
  // With recursion, the general words of a book's constant rule would bring in its other rules at every turn.
  const scanPolicy = { ...row.scanPolicy, recursive: false };
  const canonical = { name: item.name, entries, scanPolicy };
  return { ...item, completion: "ready", entryCount: entries.length, canonical };
}

/**
 * Fills in what a rule may leave out: one with only an id, a title and content becomes an entry
 * that is not constant and has two empty key lists. The default arrays are made anew at each call,
 * so entries do not share them.
 */
function bookEntry({ id, title, content, constant = false, primaryKeys = [], secondaryKeys = [] }: Rule) {
  return {
    id,
    title,
    enabled: true,
    content,
    activation: { constant, primaryKeys, secondaryKeys, selective: false, probability: 100 },
    insertion: { position: "before_character", order: 100 },
  };
}
