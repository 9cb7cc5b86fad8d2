import { holdsMutatingWord, isUrlAllowed, PRESSED_BUTTON } from "../../../../shared/web-systems/index.ts";
import type { PageSnapshot } from "../../in-page/page-snapshot.ts";
import {
  type FieldRecord,
  type FormContract,
  type FormRecord,
  isSensitiveName,
  type StaticFormApiContract,
} from "../../model/index.ts";
import { isWrittenOut } from "../../run/api/html.ts";
import { namesRecord, recordIdsIn, resolveReference } from "../common/addresses.ts";
import { namesSignIn, withoutSecrets } from "../common/secrets.ts";
import { compactText, firstOfEach, recordId } from "../common/texts.ts";
import type { LearningPolicy } from "./scan-config.ts";

const MAX_FIELDS = 120;

/** Those with a label or a name. */
export function fieldRecords(fields: readonly FieldRecord[]): FieldRecord[] {
  return fields
    .map((field) => ({
      ...field,
      label: compactText(field.label),
      type: compactText(field.type),
      name: compactText(field.name),
      placeholder: compactText(field.placeholder),
      autocomplete: compactText(field.autocomplete),
      options: field.options.map((option) => ({
        ...option,
        label: compactText(option.label),
        value: compactText(option.value),
      })),
    }))
    .filter(({ label, name }) => label || name);
}

export function formRecord(
  form: PageSnapshot["forms"][number],
  page: { readonly url: string; readonly baseUri: string; readonly html?: string | undefined },
  allowedDomains: readonly string[],
): FormRecord {
  const action = form.action ? resolveReference(page.baseUri, form.action) : page.url;
  const method = form.method.toLowerCase();
  const submitButtons = form.submitButtons.map((text) => compactText(text)).filter(Boolean);
  const fields = fieldRecords(form.fields);
  return {
    label: compactText(form.label),
    action: isUrlAllowed(action, allowedDomains) ? withoutSecrets(action) : "",
    method,
    submitButtons,
    pressed: form.pressed.map(({ label, value }) => ({ label: compactText(label), value })),
    fields: fields.slice(0, MAX_FIELDS),
    fieldCount: fields.length,
    riskHint: method === "post" || submitButtons.some(holdsMutatingWord) ? "mutating" : "read",
    ...(page.html &&
      isWrittenOut({ html: page.html, url: page.baseUri }, action, method, form.sent) && {
        isWrittenOut: true,
      }),
  };
}

/** The page that shows a form. */
export interface FormPage {
  readonly url: string;
  readonly forms: readonly FormRecord[];
}

/**
 * The form that edits a record, or the button in its row. Its address or its hidden fields choose the record, and
 * most systems would empty every field that a tool leaves out.
 */
function actsOnOneRecord(form: FormRecord, page: FormPage): boolean {
  const { action, method, fields } = form;
  if (namesRecord(action)) return true;
  const hidden = fields.filter(({ type, name }) => type === "hidden" && !namesSignIn(name));
  if (method !== "post" || hidden.length === 0) return false;
  return (
    namesRecord(page.url) ||
    hidden.some(
      ({ name, holdsRecord }) => name === "_method" || (holdsRecord && /(?:^|[_.[])id\]?$/i.test(name)),
    ) ||
    fields.every(({ type }) => ["hidden", "submit", "button", "image"].includes(type)) ||
    page.forms.some((other) => other !== form && isTwin(other, form))
  );
}

/** With an open place for the record's id. */
function openForAnyRecord(url: string, id: string): string {
  const { origin, pathname, search } = new URL(url);
  const segments = pathname.split("/").map((segment) => (segment === id ? "%7Bid%7D" : segment));
  return origin + segments.join("/") + search;
}

/**
 * The endpoint and the page of a form that changes whichever record the caller names. Its page has to give the record's
 * own values, and both addresses the record's id and no other.
 */
function recordFormOf(form: FormRecord, page: FormPage): { endpoint: string; formPage: string } | null {
  const isFilledIn = form.fields.some(({ type }) => !["hidden", "submit", "button", "image"].includes(type));
  const [id = "", ...others] = recordIdsIn(page.url);
  const isAboutIt = id && others.length === 0 && `${recordIdsIn(form.action)}` === id;
  if (form.method !== "post" || !form.isWrittenOut || !isFilledIn || !isAboutIt) return null;
  return { endpoint: openForAnyRecord(form.action, id), formPage: openForAnyRecord(page.url, id) };
}

/** The same form stands in each row of a list. */
const isTwin = (other: FormRecord, { action, method, fields }: FormRecord) =>
  other.action === action &&
  other.method === method &&
  `${other.fields.map(({ name }) => name)}` === `${fields.map(({ name }) => name)}`;

/** What the button adds to the request: nothing, always the same, or what the caller chooses. */
function buttonMembers({ pressed }: FormRecord) {
  const buttons = firstOfEach(pressed, ({ value }) => value);
  const [only, second] = buttons;
  if (!only?.value && !second) return { fields: [], fixedBody: undefined };
  if (only && !second) {
    const [name = "", ...value] = only.value.split("=");
    return { fields: [], fixedBody: { [name]: value.join("=") } };
  }
  const choice = { name: PRESSED_BUTTON, label: "The button to press", type: PRESSED_BUTTON, required: true };
  return { fields: [{ ...choice, options: buttons }], fixedBody: undefined };
}

export function buildApiContract(
  page: FormPage,
  form: FormRecord,
  policy: LearningPolicy,
): StaticFormApiContract {
  const { method, submitButtons } = form;
  const recordForm = recordFormOf(form, page);
  const action = recordForm?.endpoint ?? form.action;
  // The hidden twin of a checkbox means "off". Sent by itself it would switch off what the user never mentioned.
  const shownNames = new Set(form.fields.filter(({ type }) => type !== "hidden").map(({ name }) => name));
  const inputs = form.fields.filter(({ type, name }) => type !== "hidden" || !shownNames.has(name));
  const requestFields = inputs.map(({ label, name, type, required, options }) => ({
    label,
    name,
    type,
    required: required && !recordForm,
    options: options.slice(0, 40),
    ...((isSensitiveName(name) || type === "password") && { sensitive: true }),
    ...(type === "hidden" && { fromPage: true }),
  }));
  const button = method === "post" ? buttonMembers(form) : { fields: [], fixedBody: undefined };
  const maySubmit = policy.allowMutatingLearning;
  return {
    // Without the options, which may show the date or the time and would make each pass find a new form.
    id: recordId(
      recordForm?.formPage ?? page.url,
      action,
      method,
      inputs.map(({ name, type }) => [name, type]),
      submitButtons,
    ),
    source: "static-form",
    // Whole, since an address that was cut would name another request.
    endpoint: action,
    method: method.toUpperCase(),
    contentType: "form",
    ...(recordForm ? { formPage: recordForm.formPage } : actsOnOneRecord(form, page) && { oneRecord: true }),
    requestFields: [...requestFields, ...button.fields],
    ...(button.fixedBody && { fixedBody: button.fixedBody }),
    submitButtons,
    knownStaticEndpoint: action !== "",
    needsSubmitProbe: action === "",
    learningMode: policy.learningMode,
    testEnvironment: policy.testEnvironment,
    probePolicy: {
      requiresUserConsent: true,
      useSyntheticValuesOnly: !maySubmit,
      abortUnsafeNetworkRequests: !maySubmit,
      redactPayloadValues: true,
      neverCompleteBusinessSubmitDuringLearning: !maySubmit,
      allowRealSubmitInTestLab: maySubmit,
    },
  };
}

export function formContract(page: FormPage, form: FormRecord, policy: LearningPolicy): FormContract {
  return {
    id: recordId(page.url, form.label, form.action, form.fields),
    ...form,
    label: form.label || "form",
    executionPolicy: {
      learnOnly: true,
      fillDraftAllowed: true,
      canSubmitDuringLearning: policy.allowMutatingLearning,
      submitRequiresConfirmation: true,
    },
    apiContract: buildApiContract(page, form, policy),
  };
}
