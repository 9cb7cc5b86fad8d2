import { isUrl } from "../../../../shared/addresses/index.ts";
import {
  holdsMutatingWord,
  isRecordNumber,
  isUrlAllowed,
  LINE_BOXES,
  LINES,
  PRESSED_BUTTON,
  queryPairsOf,
  RECORD_NAME,
  type RequestField,
} from "../../../../shared/web-systems/index.ts";
import type { PageSnapshot } from "../../in-page/page-snapshot.ts";
import {
  type FieldRecord,
  type FormContract,
  type FormRecord,
  isSensitiveName,
  type StaticFormApiContract,
} from "../../model/index.ts";
import { hasForm, isWrittenOut } from "../../run/api/html.ts";
import { namesRecord, recordIdsIn, resolveReference, stripQuery } from "../common/addresses.ts";
import { namesSignIn, withoutSecrets } from "../common/secrets.ts";
import { compactText, firstOfEach, recordId } from "../common/texts.ts";
import type { LearningPolicy } from "./scan-config.ts";

const MAX_FIELDS = 120;
/** Of fields that nobody fills in. */
const UNSEEN_TYPES = ["hidden", "submit", "button", "image"];

export type SeenField = PageSnapshot["inputs"][number];

/** Those with a label or a name. */
export function fieldRecords(fields: readonly SeenField[]): FieldRecord[] {
  return fields
    .map(({ place: _place, isShown: _isShown, ...field }) => ({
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

type SeenForm = PageSnapshot["forms"][number];

/** It holds texts already, or has nothing but buttons. One that creates something is empty, but for what it proposes. */
function showsRecordIn({ fields, sent }: SeenForm): boolean {
  const shown = fields.filter(({ type }) => !UNSEEN_TYPES.includes(type));
  const texts = shown.filter(({ options }) => options.length === 0).map(({ name }) => name);
  return shown.length === 0 || sent.some(({ name, value }) => texts.includes(name) && value !== "");
}

/**
 * The hidden field that chooses the record: it repeats the id of the page's address, or is the only one that differs
 * from row to row.
 */
function recordFieldOf(form: SeenForm, pageUrl: string, forms: readonly SeenForm[]): string {
  const hidden = new Set(form.fields.flatMap(({ type, name }) => (type === "hidden" ? name : [])));
  const sent = form.sent.filter(({ name }) => hidden.has(name) && !namesSignIn(name));
  const [id, another] = recordNumbersIn(pageUrl, showsRecordIn(form));
  const repeated = id && !another && sent.find(({ value }) => value === id);
  if (repeated) return repeated.name;
  const shapeOf = ({ action, method, fields }: SeenForm) =>
    `${[action, method, ...fields.map(({ name }) => name)]}`;
  const twins = forms.filter((one) => shapeOf(one) === shapeOf(form));
  const valuesOf = (name: string) => twins.map((twin) => twin.sent.find((one) => one.name === name)?.value);
  const varying = sent.filter(
    ({ name }) => twins.length > 1 && new Set(valuesOf(name)).size === twins.length,
  );
  return varying.length === 1 ? (varying[0]?.name ?? "") : "";
}

export function formRecord(
  form: SeenForm,
  page: {
    readonly url: string;
    readonly baseUri: string;
    readonly html?: string | undefined;
    readonly forms?: readonly SeenForm[];
    readonly filledBy?: string | undefined;
  },
  allowedDomains: readonly string[],
): FormRecord {
  const action = form.action ? resolveReference(page.baseUri, form.action) : page.url;
  const method = form.method.toLowerCase();
  const submitButtons = form.submitButtons.map((text) => compactText(text)).filter(Boolean);
  const fields = fieldRecords(form.fields);
  const recordField = method === "post" ? recordFieldOf(form, page.url, page.forms ?? [form]) : "";
  const shown = fields.flatMap(({ type, name }) => (type !== "hidden" && name ? name : []));
  const document = { html: page.html ?? "", url: page.baseUri };
  // Sent as it stands, it would bring the page without its data.
  const bringsNothing =
    page.filledBy !== undefined && method === "get" && stripQuery(action) === stripQuery(page.url);
  return {
    label: compactText(form.label),
    action: isUrlAllowed(action, allowedDomains) ? withoutSecrets(action) : "",
    method,
    submitButtons,
    pressed: form.pressed.map(({ label, value }) => ({ label: compactText(label), value })),
    fields: fields.slice(0, MAX_FIELDS),
    fieldCount: fields.length,
    riskHint: method === "post" || submitButtons.some(holdsMutatingWord) ? "mutating" : "read",
    ...(page.html && isWrittenOut(document, action, method, form.sent) && { isWrittenOut: true }),
    ...((bringsNothing || (page.html && !hasForm(document, action, method, shown))) && { isScripted: true }),
    ...(recordField && { recordField }),
    ...(showsRecordIn(form) && { showsRecord: true }),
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
  if (method !== "post") return false;
  if (isFilledInFor(page.url, fields)) return true;
  const hidden = fields.filter(({ type, name }) => type === "hidden" && !namesSignIn(name));
  if (hidden.length === 0) return false;
  return (
    namesRecord(page.url) ||
    hidden.some(
      ({ name, holdsRecord }) => name === "_method" || (holdsRecord && /(?:^|[_.[])id\]?$/i.test(name)),
    ) ||
    fields.every(({ type }) => UNSEEN_TYPES.includes(type)) ||
    page.forms.some((other) => other !== form && isTwin(other, form))
  );
}

/**
 * The link that opened the page has filled in a record, as "?order[customer]=7" does. All that is sent from there would
 * belong to that record.
 */
const isFilledInFor = (url: string, fields: readonly FieldRecord[]) =>
  isUrl(url) &&
  queryPairsOf(url).some(([name, value]) => isRecordNumber(value) && fields.some((one) => one.name === name));

/** Where no parameter is called an id, any number may be that of the record which a form shows, as in "?cmd=edit&no=11". */
function recordNumbersIn(url: string, showsRecord: boolean): string[] {
  if (!isUrl(url)) return [];
  const ids = recordIdsIn(url);
  return ids.length > 0 || !showsRecord
    ? ids
    : queryPairsOf(url).flatMap(([, value]) => (isRecordNumber(value) ? value : []));
}

/** With an open place for the record's id. */
function openForAnyRecord(url: string, id: string, name = "id"): string {
  const { origin, pathname, search } = new URL(url);
  const place = `%7B${encodeURIComponent(name)}%7D`;
  const segments = pathname.split("/").map((segment) => (segment === id ? place : segment));
  return (
    origin +
    segments.join("/") +
    search.replace(/=([^&;]*)/g, (pair, value) => (value === id ? `=${place}` : pair))
  );
}

interface RecordForm {
  readonly endpoint: string;
  readonly formPage: string;
  /** The hidden field that chooses the record. Empty where the endpoint does. */
  readonly chosenBy: string;
}

/**
 * A form that acts on whichever record the caller names: on that record's own page, or in its row of a list. The page
 * has to give the record's own values, and nothing may name a second record.
 */
function recordFormOf(form: FormRecord, page: FormPage): RecordForm | null {
  if (form.method !== "post" || !form.isWrittenOut || !form.action) return null;
  const { action, recordField = "", showsRecord = false } = form;
  const [id = "", ...others] = recordNumbersIn(action, showsRecord);
  if (others.length > 0) return null;
  const ofPage = recordNumbersIn(page.url, showsRecord);
  const isInRow = page.forms.some((other) => other !== form && isTwin(other, form));
  if (!id) {
    if (!recordField) return null;
    const formPage = isInRow || !ofPage[0] ? page.url : openForAnyRecord(page.url, ofPage[0], recordField);
    return { endpoint: action, formPage, chosenBy: recordField };
  }
  // In the row of a list only the form names the record.
  const isAboutIt = ofPage.length === 0 || `${ofPage}` === id;
  if (!isAboutIt) return null;
  return { endpoint: openForAnyRecord(action, id), formPage: openForAnyRecord(page.url, id), chosenBy: "" };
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

/** With one value of several, a group of boxes would lose those that are ticked. */
const takesSeveral = ({ type, options }: FieldRecord) =>
  type === "select-multiple" || (type === "checkbox" && options.length > 1);

/** Each line of an order has its own. A page may open with a single line, and add others. */
const standsInLines = ({ type, name, isInLine }: FieldRecord, { method, fields }: FormRecord) =>
  method === "post" &&
  !["checkbox", "radio", ...UNSEEN_TYPES].includes(type) &&
  (isInLine || fields.filter((one) => one.name === name).length > 1);

function typeOfField(field: FieldRecord, form: FormRecord): string {
  if (standsInLines(field, form)) return LINES;
  const isInOrder = field.isInLine && form.fields.some((other) => standsInLines(other, form));
  if (field.type === "checkbox" && isInOrder) return LINE_BOXES;
  return takesSeveral(field) ? "array" : field.type;
}

const NAME_OF_RECORD: RequestField = {
  name: RECORD_NAME,
  label:
    "What the record is called, as its page or its row of the list shows it. The user reads it before they agree",
  type: RECORD_NAME,
  required: true,
};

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
  const inputs = firstOfEach(
    form.fields.filter(({ type, name }) => type !== "hidden" || !shownNames.has(name)),
    ({ name, label }) => name || label,
  );
  const requestFields = inputs.map((field) => {
    const { label, name, required, options } = field;
    const type = typeOfField(field, form);
    return name && name === recordForm?.chosenBy
      ? { label: `The record's ${name}`, name, type: "text", required: true, choosesRecord: true }
      : {
          label,
          name,
          type,
          required: required && !recordForm,
          // What a box in a line sends is known only from the page that is filled in.
          options: type === LINE_BOXES ? [] : options.slice(0, 40),
          ...((isSensitiveName(name) || type === "password") && { sensitive: true }),
          ...(type === "hidden" && { fromPage: true }),
        };
  });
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
    ...(form.isScripted && method === "get" && { verified: false }),
    ...(recordForm ? { formPage: recordForm.formPage } : actsOnOneRecord(form, page) && { oneRecord: true }),
    requestFields: [...(recordForm ? [NAME_OF_RECORD] : []), ...requestFields, ...button.fields],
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
