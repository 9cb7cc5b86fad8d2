import { holdsMutatingWord, isUrlAllowed } from "../../../../shared/web-systems/index.ts";
import type { PageSnapshot } from "../../in-page/page-snapshot.ts";
import {
  type FieldRecord,
  type FormContract,
  type FormRecord,
  isSensitiveName,
  type StaticFormApiContract,
} from "../../model/index.ts";
import { namesRecord, resolveReference } from "../common/addresses.ts";
import { namesSignIn, withoutSecrets } from "../common/secrets.ts";
import { compactText, recordId } from "../common/texts.ts";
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
  page: { readonly url: string; readonly baseUri: string },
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
    fields: fields.slice(0, MAX_FIELDS),
    fieldCount: fields.length,
    riskHint: method === "post" || submitButtons.some(holdsMutatingWord) ? "mutating" : "read",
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
function actsOnOneRecord({ action, method, fields }: FormRecord, page: FormPage): boolean {
  if (namesRecord(action)) return true;
  const hidden = fields.filter(({ type, name }) => type === "hidden" && !namesSignIn(name));
  if (method !== "post" || hidden.length === 0) return false;
  return (
    namesRecord(page.url) ||
    hidden.some(({ name }) => /^(?:_method|id)$|[.[]id\]?$/i.test(name)) ||
    fields.every(({ type }) => ["hidden", "submit", "button", "image"].includes(type)) ||
    page.forms.filter((other) => other.action === action && other.method === method).length > 1
  );
}

export function buildApiContract(
  page: FormPage,
  form: FormRecord,
  policy: LearningPolicy,
): StaticFormApiContract {
  const { action, method, submitButtons } = form;
  // The hidden twin of a checkbox means "off". Sent by itself it would switch off what the user never mentioned.
  const shownNames = new Set(form.fields.filter(({ type }) => type !== "hidden").map(({ name }) => name));
  const inputs = form.fields.filter(({ type, name }) => type !== "hidden" || !shownNames.has(name));
  const requestFields = inputs.map(({ label, name, type, required, options }) => ({
    label,
    name,
    type,
    required,
    options: options.slice(0, 40),
    ...((isSensitiveName(name) || type === "password") && { sensitive: true }),
    ...(type === "hidden" && { fromPage: true }),
  }));
  const maySubmit = policy.allowMutatingLearning;
  return {
    // Without the options, which may show the date or the time and would make each pass find a new form.
    id: recordId(
      page.url,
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
    ...(actsOnOneRecord(form, page) && { oneRecord: true }),
    requestFields,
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
