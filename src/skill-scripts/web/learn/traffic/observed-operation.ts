import { fieldsOf, isPlainRecord, parseJson } from "../../../../shared/values/index.ts";
import {
  type ApiContract,
  bodyCallsOf,
  isReadMethod,
  isRecordNumber,
  onlyReads,
  type PaginationHint,
  type RequestField,
} from "../../../../shared/web-systems/index.ts";
import { contractIdOf, isSensitiveName, responseShapeFromSchema } from "../../model/index.ts";
import { isRecordId, isRecordSegment, stripQuery } from "../common/addresses.ts";
import { isSecretParameter } from "../common/secrets.ts";
import { PAGING_NAME } from "../scan/vocabulary.ts";
import { type CallForm, callFormOf } from "./call-form.ts";
import type { Body, HarEntry } from "./har.ts";
import { isHarmlessValue, MAX_REQUEST_FIELDS, requestFieldsFromSchema, SchemaTally } from "./infer-schema.ts";
import { detectPagination } from "./pagination.ts";

const MAX_SAMPLES = 25;
const MAX_QUERY_EXAMPLES = 12;

const isJson = ({ text, mimeType }: Body) => /json/i.test(mimeType) || /^\s*[[{]/.test(text);
const isForm = (body: Body) => !isJson(body) && body.mimeType.includes("x-www-form-urlencoded");

/** Undefined for a body that is neither JSON nor a form. */
export function parseBody(body: Body): unknown {
  if (isJson(body)) return parseJson(body.text);
  return body.text && isForm(body) ? membersOf(new URLSearchParams(body.text)) : undefined;
}

/** A name that stands there several times has a list, as the dates from and to may. */
const membersOf = (pairs: URLSearchParams) =>
  Object.fromEntries(
    [...new Set(pairs.keys())].map((name) => {
      const [only, ...others] = pairs.getAll(name);
      return [name, others.length > 0 ? [only, ...others] : only];
    }),
  );

/** A number may be that of the one record that was looked at, which must not come up for any other. */
function isUsual(name: string, value: unknown): boolean {
  if (isSensitiveName(name)) return false;
  if (value === "" || value === null || typeof value === "boolean") return true;
  return isHarmlessValue(value) && !isRecordNumber(String(value));
}

const isNumber = (value: unknown) => /^\d{1,6}$/.test(String(value));

/** For the calls that no page has made while learning, and above all for those that write. */
const ANY_OPERATION = "*";

/** The operations that one request stands for. The empty text is that of its address. */
export function bodyOperationsOf({ requestBody }: Pick<HarEntry, "requestBody">, isShown = false): string[] {
  const calls = bodyCallsOf(requestBody.text);
  if (calls.length === 0) return [""];
  const [only, second] = calls;
  return only && (only.reads || isShown) && !second ? [only.name, ANY_OPERATION] : [ANY_OPERATION];
}

/** All recorded requests with one method, one pattern of their path and one operation in their body. */
export class ObservedOperation {
  readonly #method: string;
  /** Of the first request's address. */
  readonly #segments: string[];
  readonly #varyingSegments = new Set<number>();
  readonly #statuses = new Set<number>();
  /** Each name with the values that may be kept. */
  readonly #query = new Map<string, Set<string>>();
  readonly #secretQueryKeys = new Set<string>();
  /** A value that never varies may be one without which the system does not answer. */
  readonly #request = new SchemaTally({ fewestExamples: 1 });
  readonly #response = new SchemaTally();
  #sendsForm = false;
  readonly #bodyOperation: string;
  readonly #isShown: boolean;
  #callForm: CallForm | null = null;
  /** What every request has carried in the same way. Null before the first. */
  #usualBody: Record<string, unknown> | null = null;
  /** The numbers with which the list begins, such as that of its first page. */
  readonly #beginning = new Map<string, unknown>();
  /** What pages have sent in place of such a number. */
  readonly #later = new Map<string, number[]>();

  /** `isShown`: a page was seen to read by it. */
  constructor({ method, url }: HarEntry, bodyOperation = "", isShown = false) {
    this.#bodyOperation = bodyOperation;
    this.#isShown = isShown;
    this.#method = method;
    this.#segments = stripQuery(url).split("/");
  }

  add({ url, requestBody, status, responseBody, atFirst }: HarEntry): void {
    for (const [place, segment] of stripQuery(url).split("/").entries())
      if (segment !== this.#segments[place]) this.#varyingSegments.add(place);
    for (const [name, value] of new URL(url).searchParams) this.#addQueryValue(name, value);
    this.#sendsForm ||= isForm(requestBody);
    this.#compareBody(fieldsOf(parseBody(requestBody)), atFirst);
    if (this.#bodyOperation) this.#callForm ??= callFormOf(parseBody(requestBody), this.#bodyOperation);
    if (this.#request.count < MAX_SAMPLES) this.#request.add(this.#variablePartOf(requestBody));
    if (status === null) return;
    this.#statuses.add(status);
    if (status >= 200 && status < 300 && this.#response.count < MAX_SAMPLES)
      this.#response.add(parseBody(responseBody));
  }

  /** What a caller gives: of a call only its parameters. */
  #variablePartOf(requestBody: Body): unknown {
    const body = parseBody(requestBody);
    if (!this.#callForm) return body;
    const { open } = this.#callForm;
    return open && isPlainRecord(body) ? { [open]: body[open] } : undefined;
  }

  contract(): ApiContract {
    const [method, bodyOperation] = [this.#method, this.#bodyOperation];
    const { endpoint, pathFields } = this.#template();
    const [requestSchema, responseSchema] = [this.#request, this.#response].map((tally) =>
      tally.count > 0 ? tally.schema() : undefined,
    );
    const fields = [
      ...pathFields,
      ...this.#queryFields(),
      ...(this.#callForm?.fields ?? []),
      ...requestFieldsFromSchema(requestSchema ?? {}),
    ];
    const reads = bodyOperation
      ? bodyOperation !== ANY_OPERATION
      : this.#isShown || onlyReads({ method, url: endpoint });
    // A caller of a list gives what they look for. The rest goes out as the page sends it.
    const isList = reads && !bodyOperation && !isReadMethod(method);
    const usualBody = isList ? { ...this.#usualBody, ...Object.fromEntries(this.#beginning) } : {};
    const pagination =
      isReadMethod(method) && detectPagination(responseSchema ?? {}, [...this.#query.keys()]);
    const turnedBy = isList ? this.#turning() : pagination ? this.#turningByAddress(pagination) : undefined;
    const bodyType = this.#sendsForm ? "form" : "json";
    return {
      id: contractIdOf(`har-${method}-${endpoint}-${bodyOperation}`),
      source: "har",
      authoritative: false,
      endpoint,
      method,
      ...(bodyOperation && { bodyOperation }),
      ...(this.#callForm && { ...this.#callForm.names, fixedBody: this.#callForm.fixedBody }),
      risk: reads ? "read" : "submit",
      ...(this.#isShown && !bodyOperation && { seenToRead: true }),
      contentType: isReadMethod(method) ? "query" : bodyType,
      requestFields: fields
        .slice(0, MAX_REQUEST_FIELDS)
        .map((field) => (field.name in usualBody ? { ...field, required: false } : field)),
      ...(Object.keys(usualBody).length > 0 && { fixedBody: usualBody }),
      ...(turnedBy && { turnedBy }),
      ...(requestSchema && { requestSchema }),
      ...(responseSchema && { responseSchema }),
      responseShape: responseSchema ? responseShapeFromSchema(responseSchema) : {},
      observedStatuses: [...this.#statuses].sort((left, right) => left - right),
      sampleCount: this.#request.count + this.#response.count,
      ...(pagination && { pagination }),
    };
  }

  /** After a click a list may be at any page, so only what its form held at first, if anything, tells where it begins. */
  #compareBody(body: Record<string, unknown>, atFirst: HarEntry["atFirst"]): void {
    const kept = Object.entries(this.#usualBody ?? body).filter(
      ([name, value]) => isUsual(name, value) && body[name] === value,
    );
    this.#usualBody = Object.fromEntries(kept);
    for (const [name, value] of Object.entries(body).filter(([, sent]) => isNumber(sent))) {
      const first = atFirst ? atFirst[name] : value;
      const isChanged = first !== undefined && first !== value;
      if (isSensitiveName(name) || !(isChanged || PAGING_NAME.test(name))) continue;
      if (first !== undefined && !this.#beginning.has(name)) this.#beginning.set(name, first);
      this.#later.set(name, [...(this.#later.get(name) ?? []), Number(value)]);
    }
  }

  /** The member that turns the page, and how far it goes from one to the next. */
  #turning(): ApiContract["turnedBy"] {
    for (const [name, first] of this.#beginning) {
      const steps = (this.#later.get(name) ?? []).map((value) => value - Number(first));
      const step = Math.min(...steps.filter((one) => one > 0));
      if (Number.isFinite(step)) return { name, step };
    }
    return undefined;
  }

  /** The same of a list whose address says it. */
  #turningByAddress({ mode, param }: PaginationHint): ApiContract["turnedBy"] {
    const seen = [...(this.#query.get(param) ?? [])].filter(isNumber).map(Number);
    const [first, second] = seen.sort((left, right) => left - right);
    const step = mode === "page" ? 1 : (second ?? 0) - (first ?? 0);
    return first !== undefined && step > 0 ? { name: param, step, first } : undefined;
  }

  #addQueryValue(name: string, value: string): void {
    const values = this.#query.get(name) ?? new Set();
    this.#query.set(name, values);
    if (isSecretParameter(name, value)) this.#secretQueryKeys.add(name);
    else if (isHarmlessValue(value) && values.size < MAX_QUERY_EXAMPLES) values.add(value);
  }

  #queryFields(): RequestField[] {
    return [...this.#query]
      .filter(([name]) => !this.#secretQueryKeys.has(name))
      .map(([name, values]) => ({
        name,
        in: "query",
        type: "string",
        required: false,
        ...(values.size > 0 && { examples: [...values] }),
      }));
  }

  /** What looks like a version becomes a parameter only when another one was seen there. */
  #template(): { endpoint: string; pathFields: RequestField[] } {
    const pathFields: RequestField[] = [];
    const segments = this.#segments.map((segment, place) => {
      if (
        !isRecordSegment(this.#segments, place) &&
        !(isRecordId(segment) && this.#varyingSegments.has(place))
      )
        return segment;
      const name = pathFields.length === 0 ? "id" : `id${pathFields.length + 1}`;
      pathFields.push({ name, in: "path", type: "string", required: true });
      return `{${name}}`;
    });
    return { endpoint: segments.join("/"), pathFields };
  }
}
