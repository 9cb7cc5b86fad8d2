/* The service may describe the request that its gateway expects, so that the gateway can change without a release. */
import { fieldsOf, isPlainRecord, type LooseRecord, listOf, textOf } from "../../shared/values/index.ts";
import { type Environment, errorText, type HttpRequest, jsonHeaders, setting } from "../base/index.ts";
import { isGiven } from "./provider.ts";

/**
 * Global, so that replace fills each placeholder of a text and not just the first.
 */
const PLACEHOLDER = /\{\{\s*(\w+)\s*\}\}/g;
/**
 * Built from the source without the global flag, since a global pattern remembers its last
 * position and exec would then miss matches between calls.
 */
const ONLY_A_PLACEHOLDER = new RegExp(`^${PLACEHOLDER.source}$`);

interface ContractQuestion {
  readonly env: Environment;
  readonly modality: "speech" | "video";
  readonly provider: string;
  readonly input: LooseRecord;
}

/** Null when no contract applies. Throws when one does and the input does not fit it. */
export function buildMediaContractRequest({
  env,
  modality,
  provider,
  input,
}: ContractQuestion): HttpRequest | null {
  const contract = fieldsOf(readContracts(env)[modality])[provider];
  if (!contract) return null;
  const { endpointEnv, authEnv, params, request } = fieldsOf(contract);
  const endpointName = textOf(endpointEnv).trim();
  const url = setting(env, endpointName);
  // Asked before the parameters are looked at, so a missing endpoint is told first even when the
  // words are missing too.
  if (!url)
    throw new Error(`Missing ${endpointName || "media contract endpoint env"} for ${modality}/${provider}`);

  // Starts from the whole input, so a template may also name a field that params does not list.
  // Such a value goes in as given.
  const resolved = { ...input };
  for (const [name, rule] of Object.entries(fieldsOf(params))) {
    if (!isPlainRecord(rule)) continue;
    // The words may come as text or as input. Only a text that is null or undefined falls back to
    // input.
    const supplied = name === "text" ? (input.text ?? input.input) : input[name];
    // An empty text counts as not supplied, so the default takes its place.
    const value = hasValue(supplied) ? supplied : rule.default;
    if (!hasValue(value) && rule.required === true)
      throw new Error(`Missing required media contract parameter: ${name}`);
    // For speech an empty default is a value too.
    if (modality === "speech" ? isGiven(value) : hasValue(value)) resolved[name] = convert(name, value, rule);
    else if (modality === "speech" && value === null) resolved[name] = null;
  }

  const { method, contentType, template = {} } = fieldsOf(request);
  const type = textOf(contentType) || "application/json";
  const body = render(template, resolved);
  // A text goes out as it stands only under a content type other than application/json; anything
  // else is written as JSON. Content-Type comes after the spread, so the contract's type wins.
  return {
    url,
    method: textOf(method) || "POST",
    headers: { ...jsonHeaders(setting(env, textOf(authEnv).trim())), "Content-Type": type },
    body: type !== "application/json" && typeof body === "string" ? body : JSON.stringify(body),
  };
}

/**
 * An empty list has an empty text, so it counts as no value too.
 */
const hasValue = (value: unknown) => isGiven(value) && String(value) !== "";

/**
 * Another schemaVersion counts as no contracts at all, while JSON that cannot be parsed throws.
 */
function readContracts(env: Environment): LooseRecord {
  try {
    const { schemaVersion, contracts } = fieldsOf(
      JSON.parse(setting(env, "TOVIX_MEDIA_CONTRACTS_JSON") || "{}"),
    );
    return schemaVersion === 1 ? fieldsOf(contracts) : {};
  } catch (error) {
    throw new Error(`Invalid TOVIX_MEDIA_CONTRACTS_JSON: ${errorText(error)}`);
  }
}

/**
 * The steps build on each other: alias, then type, then the allowed values. So default becomes
 * nova by its alias and passes an enum of nova and echo. For a number the enum has to hold
 * numbers, and an empty enum allows any value.
 */
function convert(name: string, given: unknown, rule: LooseRecord): unknown {
  const [aliases, text] = [fieldsOf(rule.aliases), String(given)];
  // An own property is asked for, or a word such as constructor would find something inherited.
  let value = Object.hasOwn(aliases, text) ? aliases[text] : text;
  if (rule.type === "number") {
    if (!Number.isFinite(Number(value)))
      throw new Error(`Invalid number for media contract parameter ${name}: ${value}`);
    value = Number(value);
  }
  // Only true itself or its lower-case text counts, so TRUE gives false.
  if (rule.type === "boolean") value = value === true || value === "true";
  const allowed = listOf(rule.enum);
  if (allowed.length && !allowed.includes(value))
    throw new Error(
      `Unsupported value for media contract parameter ${name}: ${value}; supported: ${allowed.join(", ")}`,
    );
  return value;
}

/**
 * Walks the template and builds a filled copy of the same shape. Keys are not filled, and anything
 * but a text, a list or an object is passed on as it is.
 */
function render(template: unknown, params: LooseRecord): unknown {
  if (Array.isArray(template)) return template.map((item) => render(item, params));
  if (isPlainRecord(template))
    return Object.fromEntries(Object.entries(template).map(([key, item]) => [key, render(item, params)]));
  if (typeof template !== "string") return template;
  const valueNamed = (name: string) => (Object.hasOwn(params, name) ? params[name] : undefined);
  const only = ONLY_A_PLACEHOLDER.exec(template)?.[1];
  // A text that is only a placeholder keeps the type of its value: with 8000 for sample_rate it
  // gives the number, while a longer text around it gives "Hi at 8000". Without a value the first
  // form gives undefined, which JSON leaves out of an object, and the second an empty text.
  return only ? valueNamed(only) : template.replace(PLACEHOLDER, (_, name) => String(valueNamed(name) ?? ""));
}
