/*
 * Reads meaning out of a scanned page without opening anything: what could be done on it, and what
 * it is about. `collectActionCandidates` turns buttons, forms and links into one list with a risk
 * for each, while `inferBusinessObjects` gathers inputs, form fields and table headers into a
 * single object. Both work from the page record alone, apart from the refused links that the
 * caller passes in, and both cap their lists.
 */
import { holdsMutatingWord, labelSaysItReads } from "../../../../shared/web-systems/index.ts";
import type {
  ActionCandidate,
  BusinessObject,
  FieldRecord,
  RiskHint,
  ScanPageRecord,
} from "../../model/index.ts";
import { compactText, recordId } from "../common/texts.ts";

/**
 * Text without a known mutating word passes as read, unlike in `buttonRisk`, where it must also
 * say that it reads.
 */
export const riskHint = (text: string): RiskHint => (holdsMutatingWord(text) ? "mutating" : "read");

/** Unlike a link, a button that does not say that it reads may do anything. */
export const buttonRisk = (text: string): RiskHint =>
  labelSaysItReads(text) && !holdsMutatingWord(text) ? "read" : "mutating";

/** `refusedUrls` are the links that learning must not open. */
export function collectActionCandidates(
  page: Pick<ScanPageRecord, "url" | "buttons" | "forms" | "links">,
  refusedUrls: ReadonlySet<string>,
): ActionCandidate[] {
  const sourceUrl = page.url;
  const buttons = page.buttons.map(
    ({ text, riskHint }): ActionCandidate => ({ kind: "button", label: text, riskHint, sourceUrl }),
  );
  const forms = page.forms.map(
    ({ label, riskHint, method, fieldCount, submitButtons }): ActionCandidate => ({
      kind: "form",
      label: label || submitButtons.join(", ") || "form",
      riskHint,
      method,
      fieldCount,
      submitButtons,
      sourceUrl,
    }),
  );
  // Links without text are dropped before the cut, so they use up none of the 30 places. A refused
  // address counts as mutating however harmless its text sounds.
  const links = page.links
    .filter(({ text }) => text)
    .slice(0, 30)
    .map(
      ({ text, url }): ActionCandidate => ({
        kind: "link",
        label: text,
        riskHint: refusedUrls.has(url) ? "mutating" : riskHint(text),
        targetUrl: url,
        sourceUrl,
      }),
    );
  // The order decides what the cap removes: 50 buttons and 10 forms leave room for 20 links.
  return [...buttons, ...forms, ...links].slice(0, 80);
}

const described = ({ label, name, type, required, options }: FieldRecord) => ({
  name: label || name,
  type,
  required,
  options,
});

/** At most one: what the page's fields and columns are about. */
export function inferBusinessObjects(
  page: Pick<ScanPageRecord, "url" | "urlPattern" | "title" | "headings" | "inputs" | "forms" | "tables">,
): BusinessObject[] {
  // Table headers come last and are the first to fall out at 80. A name found in two sources stays
  // twice, each with its own source.
  const fields: BusinessObject["fields"] = [
    ...page.inputs.map(
      (field) => ({ ...described(field), source: "page-input", confidence: "medium" }) as const,
    ),
    ...page.forms.flatMap(({ fields, label }) =>
      fields.map(
        (field) =>
          ({ ...described(field), source: "form-field", formLabel: label, confidence: "high" }) as const,
      ),
    ),
    ...page.tables.flatMap(({ headers }) =>
      headers.map((name) => ({ name, source: "table-header", confidence: "medium" }) as const),
    ),
  ];
  if (fields.length === 0) return [];
  // The name is part of the id, so a page whose title changes gives an object with another id.
  const name = compactText(page.title || page.headings[0]?.text || page.urlPattern, 80);
  return [
    {
      id: recordId(page.urlPattern, name),
      name,
      source: "scan",
      sourceUrl: page.url,
      fields: fields.slice(0, 80),
    },
  ];
}
