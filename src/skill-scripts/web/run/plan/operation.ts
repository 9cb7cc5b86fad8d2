/*
 * Defines what one operation of a plan is and turns raw input into that shape. normalizeOperation
 * checks the kind, has operationFieldsOf coerce the fields, settles the risk and holds it against
 * the action's, and last checks the fields that the kind needs. The first problem throws an error
 * that names the operation's index. DEFAULT_RISKS is the one source of the kinds, both for the
 * type and for the check at run time.
 */
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  plainText,
  recordsOf,
} from "../../../../shared/values/index.ts";
import {
  isReadMethod,
  type PlaybookContract,
  RISK_ORDER,
  type Risk,
} from "../../../../shared/web-systems/index.ts";

/**
 * The risk of an operation for which the plan names none. "fill" is only "prepare", so by default
 * it does not count as a write, unlike "select" or "check". A key added here becomes a new
 * OperationKind.
 */
const DEFAULT_RISKS = {
  apiRequest: "read",
  goto: "read",
  click: "submit",
  fill: "prepare",
  select: "submit",
  check: "submit",
  uncheck: "submit",
  upload: "submit",
  press: "submit",
  wait: "read",
  waitForUrl: "read",
  waitForText: "read",
  waitForResponse: "read",
  assertText: "read",
  extract: "read",
  screenshot: "read",
} as const satisfies Record<string, Risk>;

export type OperationKind = keyof typeof DEFAULT_RISKS;

export const LOCATOR_FIELDS = ["selector", "testId", "role", "label", "placeholder", "text"] as const;
const TEXT_FIELDS = [
  ...LOCATOR_FIELDS,
  ...(["name", "optionLabel", "key", "url", "path", "urlContains", "urlPattern"] as const),
  ...(["method", "contractId", "contentType", "idempotencyHeader"] as const),
];
const NUMBER_FIELDS = ["index", "ms", "status", "maxChars", "expectStatus", "timeoutMs"] as const;
const SWITCHES = ["exact", "fullPage", "idempotent", "extract", "literal"] as const;
const METHODS = ["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"];
/**
 * Matches anywhere in a name and in any case, so "X-Api-Key" and "Proxy-Authorization" are both
 * caught.
 */
const CREDENTIAL_HEADER = /authorization|cookie|token|secret|api-?key|password/i;

type Optional<Name extends string, Value> = { readonly [Field in Name]?: Value };

/** The fields of an operation, each of its proper type or absent. */
export type OperationFields = Optional<(typeof TEXT_FIELDS)[number], string> &
  Optional<(typeof NUMBER_FIELDS)[number], number> &
  Optional<(typeof SWITCHES)[number], boolean> &
  Optional<"value" | "body" | "query" | "pagination" | "bind", unknown> & {
    readonly headers?: Readonly<Record<string, string>>;
    readonly files?: readonly string[];
    readonly proposed?: readonly string[];
    readonly candidates?: readonly OperationFields[];
  };

/** How the form of one record is known among the others of its page. */
export interface RecordForm {
  /** The hidden fields that choose the record. */
  readonly chosenBy: readonly string[];
  readonly buttons: readonly string[];
}

export type PlanOperation = OperationFields & {
  readonly type: OperationKind;
  readonly risk: Risk;
  /** The page from whose form a write takes what the caller does not give. The names are those that the contract has. */
  readonly formPage?:
    | {
        readonly url: string;
        readonly names: readonly string[];
        readonly hidden: readonly string[];
        readonly ticked: ReadonlyMap<string, string>;
        readonly record?: RecordForm | undefined;
        /** Other pages that may be about that record, the likeliest first. */
        readonly recordPages: readonly string[];
      }
    | undefined;
  readonly turnedBy?: PlaybookContract["turnedBy"];
  /** Where the forms are sent by which the system's pages search their lists. */
  readonly searches?: readonly string[];
  /** Of that page, once it was read. */
  readonly formCharset?: string | undefined;
  /** The markup of that page. */
  readonly formHtml?: string | undefined;
};

export const isRisk = (word: string): word is Risk => RISK_ORDER.some((risk) => risk === word);
/**
 * The comparison is strict: a risk equal to the ceiling is still within it. It rests on RISK_ORDER
 * running from the lowest risk to the highest.
 */
export const exceeds = (risk: Risk, ceiling: Risk) => RISK_ORDER.indexOf(risk) > RISK_ORDER.indexOf(ceiling);
export const isWrite = ({ risk }: Pick<PlanOperation, "risk">) => exceeds(risk, "prepare");
export const isCredentialHeader = (name: string) => CREDENTIAL_HEADER.test(name);
export const methodOf = ({ method }: OperationFields) => (method || "GET").toUpperCase();
export const isForm = ({ contentType }: OperationFields) => contentType?.toLowerCase() === "form";
/**
 * Without `ms`, or with 0, the pause is 1000 ms. Other values are held to the range: -5 gives 0
 * and 60000 gives 10000.
 */
export const pauseOf = ({ ms }: OperationFields) => Math.min(Math.max(ms || 1000, 0), 10_000);

/** A model writes numbers as texts and texts as numbers. A field that is blank or makes no sense is left out. */
export function operationFieldsOf(raw: LooseRecord): OperationFields {
  // Starts from a copy, so members that no list below names, such as `query` or `bind`, pass
  // through as the plan wrote them.
  const fields = { ...raw };
  const keep = (name: string, value: unknown) => {
    // The raw value is tested as well as the coerced one, because Number(null) is 0 and a null
    // `index` would otherwise become the first option.
    if (raw[name] === undefined || raw[name] === null || value === undefined) delete fields[name];
    else fields[name] = value;
  };
  // Only a wholly blank text is dropped. One with content keeps its outer spaces, since String
  // takes the raw value and not the trimmed one.
  for (const name of TEXT_FIELDS) keep(name, plainText(raw[name]).trim() ? String(raw[name]) : undefined);
  // The text "5" becomes the number 5, while "soon" is not finite and is left out.
  for (const name of NUMBER_FIELDS)
    keep(name, Number.isFinite(Number(raw[name])) ? Number(raw[name]) : undefined);
  // Switches are not coerced: the text "true" is dropped like any other value that is not a
  // boolean.
  for (const name of SWITCHES) keep(name, typeof raw[name] === "boolean" ? raw[name] : undefined);
  for (const name of ["value", "body"]) keep(name, raw[name]);
  const headers = Object.entries(fieldsOf(raw.headers)).map(([name, value]) => [name, String(value)]);
  keep("headers", Object.fromEntries(headers));
  for (const name of ["files", "proposed"]) keep(name, listOf(raw[name]).map(String));
  // Candidates are locators of the same form, so they go through this same function, to any depth.
  keep(
    "candidates",
    Array.isArray(raw.candidates) ? recordsOf(raw.candidates).map(operationFieldsOf) : undefined,
  );
  return fields;
}

function apiRequestProblem(operation: OperationFields, rawHeaders: unknown): string {
  const method = methodOf(operation);
  if (!operation.contractId && !operation.url && !operation.path)
    return "apiRequest requires contractId, url, or path";
  if (!METHODS.includes(method)) return `apiRequest method is invalid: ${method}`;
  // The coerced headers are an object whatever the plan held, so the shape can only be judged on
  // the raw value.
  if (operation.headers && !isPlainRecord(rawHeaders)) return "apiRequest headers must be an object";
  const credential = Object.keys(operation.headers ?? {}).find(isCredentialHeader);
  if (credential) return `apiRequest must not include credential header: ${credential}`;
  return method === "GET" && operation.body !== undefined ? "GET apiRequest cannot include body" : "";
}

/** What the operation lacks for its kind, else the empty text. */
function missingFields(type: OperationKind, operation: OperationFields): string {
  // True only when all the names are absent, so one of them is enough to satisfy a rule. Blank
  // texts were already dropped and count as absent here.
  const lacks = (...names: (keyof OperationFields)[]) => names.every((name) => operation[name] === undefined);
  const lacksLocator = lacks(...LOCATOR_FIELDS, "candidates");
  if (["fill", "select", "check", "uncheck"].includes(type) && lacksLocator)
    return "selector, label, placeholder, role, testId, or text";
  if (type === "select" && lacks("value", "optionLabel", "index")) return "value, optionLabel, or index";
  if (type === "upload" && (lacksLocator || !operation.files?.length))
    return "a locator and a non-empty files array";
  if (type === "click" && lacksLocator) return "selector, role, label, placeholder, testId, or text";
  if (["waitForText", "assertText"].includes(type) && lacks("text", "selector")) return "text or selector";
  if (type === "waitForUrl" && lacks("url", "path", "urlContains", "urlPattern"))
    return "url, path, urlContains, or urlPattern";
  if (type === "waitForResponse" && lacks("url", "urlContains", "urlPattern"))
    return "url, urlContains, or urlPattern";
  return "";
}

/**
 * Only own keys count, so an inherited name such as "constructor" is not taken for a kind.
 */
const isKind = (type: string): type is OperationKind => Object.hasOwn(DEFAULT_RISKS, type);

/**
 * Runs twice for an operation: on the risk that it claims, and later on the least risk found once
 * its target is resolved.
 */
export function assertWithinRisk(index: number, risk: Risk, actionRisk: Risk): void {
  if (exceeds(risk, actionRisk))
    throw new Error(`operations[${index}] risk ${risk} exceeds action risk ${actionRisk}`);
}

/** The door for one operation of a plan, which a model wrote. */
export function normalizeOperation(raw: unknown, index: number, actionRisk: Risk): PlanOperation {
  const refusal = (why: string) => new Error(`operations[${index}]${why}`);
  if (!isPlainRecord(raw)) throw refusal(" must be an object");
  const type = plainText(raw.type).trim();
  if (!isKind(type)) throw refusal(`.type is invalid: ${type}`);
  const fields = operationFieldsOf(raw);
  // A method that does not read lifts the usual risk of an apiRequest from "read" to "submit".
  // Under a "read" action, such a request is therefore refused unless the plan itself states a
  // lower risk, and that claim is tested again after resolution.
  const usualRisk = type === "apiRequest" && !isReadMethod(methodOf(fields)) ? "submit" : DEFAULT_RISKS[type];
  const risk = plainText(raw.risk).trim() || usualRisk;
  if (!isRisk(risk)) throw refusal(`.risk is invalid: ${risk}`);
  assertWithinRisk(index, risk, actionRisk);

  const missing = missingFields(type, fields);
  if (missing) throw refusal(` ${type} requires ${missing}`);
  if (type === "press" && !fields.key) throw refusal(".key is required for press");
  const problem = type === "apiRequest" && apiRequestProblem(fields, raw.headers);
  if (problem) throw refusal(` ${problem}`);
  // Spread after the plan's own fields, so whatever a plan puts under these names is overwritten.
  // They are to come from the contract and from the page that was read.
  const ofContract = { formPage: undefined, turnedBy: undefined, searches: [] };
  return { ...fields, type, risk, ...ofContract, formCharset: undefined, formHtml: undefined };
}
