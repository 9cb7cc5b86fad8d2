/* From the arguments of a tool call to the one request that it stands for. */
import { isPlainRecord, parseJson } from "../values/index.ts";
import type { CallableContract, Capability } from "./capability.ts";
import { LINE_BOXES, LINES, PRESSED_BUTTON, type RequestField } from "./contract.ts";
import { type ActionPlan, RISK_ORDER } from "./playbook.ts";
import { isReadMethod } from "./words.ts";

type Members = Record<string, unknown>;

export interface BoundRequest {
  /** The endpoint with its path parameters filled in. */
  readonly url: string;
  /** The path parameters that got no usable value. With any, the request must not be sent. */
  readonly unfilled: readonly string[];
  readonly query: Members;
  /** Absent for GET and HEAD. */
  readonly body?: Members;
  /** The fields of the body that the caller has left as the page has them. */
  readonly proposed: readonly string[];
}

/** "{id}" anywhere in the path, also as the URL parser spells it, or a whole segment ":id". */
const PATH_PARAMETER = /(?:\{|%7B)([^/{}?]+?)(?:\}|%7D)|(?<=\/):([a-z_]\w*)(?=$|[/.?])/gi;
/** `encodeURIComponent` throws for one. */
const HALF_CHARACTER = /\p{Surrogate}/gu;

export function pathParametersOf(endpoint: string): string[] {
  return [
    ...new Set([...endpoint.matchAll(PATH_PARAMETER)].map(([, braced, plain]) => braced ?? plain ?? "")),
  ];
}

/** Else it would lead to another address: the URL parser takes "." and ".." for steps. */
const fitsPath = (value: unknown) => !/^\.{0,2}$/.test(String(value ?? "").trim());

function fillPath(endpoint: string, values: ReadonlyMap<string, unknown>): string {
  return endpoint.replace(PATH_PARAMETER, (open, braced?: string, plain?: string) => {
    const value = String(values.get(braced ?? plain ?? "") ?? "");
    return fitsPath(value) ? encodeURIComponent(value.replace(HALF_CHARACTER, "\uFFFD")) : open;
  });
}

/** Undefined when the caller leaves the field to the form, and null when the field is not to be sent. */
function valueFor({ type, options }: RequestField, given: unknown, isFilledIn: boolean): unknown {
  // A ticked box is sent with its own value, and an unticked one not at all. The value may be another one on each page.
  if (type === "checkbox" && typeof given === "boolean" && !isFilledIn)
    return given ? options?.[0]?.value || "on" : null;
  // "All" is often the choice without a value, so that a tool can only offer its name.
  if (!isFilledIn && options?.some(({ value, label }) => value === "" && label && label === given)) return "";
  if (typeof given !== "string" || !["array", "object", LINES, LINE_BOXES].includes(type)) return given;
  const parsed = parseJson(given);
  if (type !== "object") return Array.isArray(parsed) ? parsed : [given];
  return isPlainRecord(parsed) ? parsed : given;
}

const pairOfButton = ({ options = [] }: RequestField, label: unknown) =>
  options.find((option) => option.label === label)?.value ?? "";

/** Without a prototype, since the names are a stranger's. */
const noMembers = (): Members => Object.create(null);

/** "a.b" is the member `b` of `a`, and "a[].b" that of the one item of the list `a`. */
function nest(holder: Members, name: string, value: unknown): void {
  const [step = "", ...deeper] = name.split(".");
  if (deeper.length === 0) {
    holder[step] = value;
    return;
  }
  const isList = step.endsWith("[]");
  const member = isList ? step.slice(0, -2) : step;
  const [existing] = [holder[member]].flat();
  const inner = Object.assign(noMembers(), isPlainRecord(existing) && existing);
  holder[member] = isList ? [inner] : inner;
  nest(inner, deeper.join("."), value);
}

/** Each argument goes under the name, and to the place, that the contract has for it. */
export function bindArguments(
  capability: Capability,
  contract: CallableContract,
  args: Members,
): BoundRequest {
  const [path, query, body] = [new Map<string, unknown>(), noMembers(), noMembers()];
  const hasBody = !isReadMethod(contract.method);
  const isFilledIn = hasBody && contract.source === "static-form";
  const isFlat = (name: string) => contract.contentType === "form" || contract.bodyMembers.includes(name);
  for (const { id, name } of capability.params) {
    const known = contract.requestFields.filter((field) => field.name === name);
    for (const field of known.length > 0 ? known : [{ name, type: "string", required: false }]) {
      const value = valueFor(field, Object.hasOwn(args, id) ? args[id] : undefined, isFilledIn);
      if (value === undefined) continue;
      if (field.type === PRESSED_BUTTON) {
        const [button = "", ...pair] = pairOfButton(field, value).split("=");
        if (button) body[button] = pair.join("=");
        // On the page that is filled in, the button that says this may have another value.
        if (button && isFilledIn) body[PRESSED_BUTTON] = value;
      } else if (field.in === "path") path.set(name, value);
      else if (field.in === "query" || !hasBody) query[name] = value;
      else if (isFlat(name)) body[name] = value;
      else nest(body, name, value);
    }
  }
  const unfilled = pathParametersOf(contract.endpoint).filter((name) => !fitsPath(path.get(name)));
  const whole = Object.assign(noMembers(), contract.fixedBody, body);
  const proposed = contract.requestFields
    .map(({ name }) => name)
    .filter((name) => Object.hasOwn(whole, name) && !Object.hasOwn(body, name));
  return {
    url: fillPath(contract.endpoint, path),
    unfilled,
    query,
    proposed,
    ...(hasBody && { body: whole }),
  };
}

/** Throws when the address cannot be filled in. */
export function buildApiPlan(capability: Capability, contract: CallableContract, args: Members): ActionPlan {
  const { url, unfilled, query, body, proposed } = bindArguments(capability, contract, args);
  if (unfilled.length > 0) throw new Error(`The address needs a value for: ${unfilled.join(", ")}`);
  return {
    action: capability.action,
    params: args,
    operations: [
      {
        type: "apiRequest",
        contractId: contract.id,
        method: contract.method,
        risk: RISK_ORDER.find((risk) => risk === capability.risk),
        url,
        query,
        ...(body && { body, contentType: contract.contentType === "form" ? "form" : "json" }),
        ...(proposed.length > 0 && { proposed }),
        literal: true,
      },
    ],
  };
}
