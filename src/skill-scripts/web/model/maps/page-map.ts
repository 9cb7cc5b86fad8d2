import type { SpecAction } from "../spec.ts";
import { actionKeywords, actionName, slugOfUrl } from "./action-texts.ts";
import type { Evidence, LearnedPage } from "./evidence.ts";

export type LearnedForm = NonNullable<LearnedPage["formContracts"]>[number];

const CAUTIOUS_POLICY = {
  learnOnly: true,
  fillDraftAllowed: true,
  canSubmitDuringLearning: false,
  submitRequiresConfirmation: true,
};

const labelOf = ({ label, name }: { label?: string; name?: string }) => label || name || "";

const textsOf = (items: readonly { text?: string }[] = []) => items.map(({ text }) => text).filter(Boolean);

/** What the page map and the risk policy both say of a form. */
export const formFacts = ({ method, riskHint, fieldCount = 0, submitButtons = [] }: LearnedForm) => ({
  method: method || "get",
  riskHint: riskHint || "read",
  fieldCount,
  submitButtons,
});

function formEntry(form: LearnedForm) {
  return {
    id: form.id ?? "",
    label: form.label || "form",
    action: form.action ?? "",
    ...formFacts(form),
    fields: (form.fields ?? []).slice(0, 80).map((field) => ({
      label: labelOf(field),
      type: field.type ?? "",
      required: Boolean(field.required),
      readonly: Boolean(field.readonly),
      disabled: Boolean(field.disabled),
      options: (field.options ?? []).slice(0, 40),
    })),
    apiContract: form.apiContract ?? null,
    executionPolicy: form.executionPolicy ?? CAUTIOUS_POLICY,
  };
}

function anchorsOf({
  headings,
  navItems,
  buttons,
  inputs = [],
  formContracts = [],
  tables = [],
}: LearnedPage) {
  const labels = [
    ...textsOf(buttons),
    ...[...inputs, ...formContracts.flatMap(({ fields = [] }) => fields)].map(labelOf),
    ...tables.flatMap(({ headers = [] }) => headers),
  ];
  return {
    headings: textsOf(headings).slice(0, 12),
    navItems: textsOf(navItems).slice(0, 24),
    labels: labels.filter(Boolean).slice(0, 60),
    selectors: [],
  };
}

function roleOf({ forms, tables }: LearnedPage): string {
  if (forms?.length) return "form-or-workflow";
  return tables?.length ? "list-or-report" : "page";
}

function scannedPage(page: LearnedPage, baseUrl: string) {
  const { url = "", formContracts = [], actionCandidates = [] } = page;
  return {
    id: page.id || `scan-${slugOfUrl(url)}`,
    title: page.title || page.urlPattern || url,
    urlPattern: page.urlPattern || url || baseUrl,
    role: roleOf(page),
    source: page.source || "scan",
    sourceInteraction: page.sourceInteraction ?? null,
    confidence: "medium",
    fingerprint: page.fingerprint ?? "",
    actions: [],
    anchors: anchorsOf(page),
    formContracts: formContracts.slice(0, 20).map(formEntry),
    riskCandidates: actionCandidates
      .slice(0, 40)
      .map(({ kind, label, riskHint }) => ({ kind, label, riskHint })),
  };
}

function actionPage(action: SpecAction, baseUrl: string) {
  const { id, name, entry, risk, selectors = [] } = action;
  return {
    id,
    title: entry || name,
    urlPattern: baseUrl,
    role: risk === "read" ? "query" : risk,
    source: "action-spec",
    confidence: entry ? "medium" : "low",
    actions: [actionName(action)],
    anchors: { entry, labels: actionKeywords(action), selectors },
  };
}

/** `page-map.json`. */
export function buildPageMap({ spec, scan }: Evidence) {
  const { id: systemId, baseUrl, allowedDomains, actions } = spec;
  return {
    schemaVersion: 1,
    ...{ systemId, baseUrl, allowedDomains },
    pages: [
      ...(scan?.pages ?? []).map((page) => scannedPage(page, baseUrl)),
      ...actions.map((action) => actionPage(action, baseUrl)),
    ],
    relationships: [
      ...(scan?.siteMap.edges ?? []).map(({ from, to, label }) => ({
        ...{ from, to, via: label || "link" },
        ...{ risk: "read", source: "scan" },
      })),
      ...actions.map(({ id, entry, name, risk }) => ({
        from: "base",
        to: id,
        via: entry || name,
        risk,
        source: "action-spec",
      })),
    ],
  };
}
