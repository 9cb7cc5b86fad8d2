import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  textOf,
} from "../../../../shared/values/index.ts";
import { LINE_BOXES, LINES, PRESSED_BUTTON } from "../../../../shared/web-systems/index.ts";
import type { SpecAction } from "../spec.ts";
import { slugify } from "./action-texts.ts";
import type { CatalogueContract } from "./catalogue.ts";

const MAX_OPTIONS = 80;
const MAX_EXAMPLES = 5;
/** Inputs of a form that take no value from the user. */
const BUTTON_TYPES = ["submit", "button", "reset", "image"];

type Param = ReturnType<typeof inputFieldToParam>;

/** The first of the values that says anything. 0 and false do. */
const firstWritten = (...values: unknown[]) =>
  values.map((value) => String(value ?? "").trim()).find(Boolean) ?? "";

function optionsOf(field: LooseRecord) {
  const given = Array.isArray(field.options)
    ? field.options.map(fieldsOf)
    : listOf(field.enum).map((value): LooseRecord => ({ value }));
  return given
    .map(({ label, text, value }) => ({
      label: firstWritten(label, text, value),
      // An option with an empty value, such as "All", means that nothing is sent.
      value: value === "" ? "" : firstWritten(value, label, text),
    }))
    .filter(({ value }) => value);
}

const labelsOf = ({ options }: LooseRecord) =>
  listOf(options).map((option) => ({ value: fieldsOf(option).label }));

/** Records, of which there may be others tomorrow. */
const areNumbered = (options: readonly { readonly value: string }[]) =>
  options.length > 0 && options.every(({ value }) => /^\d+$/.test(value));

function inferParamType(type: string, optionCount: number, areRecords: boolean) {
  if (/date|time/.test(type)) return "date";
  if (/number|integer|amount|money/.test(type)) return "number";
  if (["array", LINES, LINE_BOXES].includes(type)) return "string";
  if (type === "boolean" || (type.includes("checkbox") && optionCount < 2)) return "boolean";
  if (type.includes("radio") && optionCount === 0) return "boolean";
  if (/file|upload/.test(type)) return "file";
  // A list that may have been cut would refuse the values that it has lost.
  if (optionCount >= MAX_OPTIONS || areRecords) return "string";
  return type.includes("select") || optionCount > 0 ? "enum" : "string";
}

function inputFieldToParam(field: LooseRecord, source: string) {
  const label = firstWritten(field.label, field.name, field.id);
  const id = slugify(firstWritten(field.name, label), "param");
  const type = textOf(field.type).toLowerCase();
  // The caller chooses a button by what it says.
  const options = optionsOf(type === PRESSED_BUTTON ? { options: labelsOf(field) } : field);
  const examples = listOf(field.examples).slice(0, MAX_EXAMPLES);
  return {
    id,
    name: firstWritten(field.name, id),
    label: label || id,
    type: inferParamType(type, options.length, type.includes("select") && areNumbered(options)),
    required: Boolean(field.required),
    readonly: Boolean(field.readonly),
    disabled: Boolean(field.disabled),
    options: options.slice(0, MAX_OPTIONS),
    source,
    ...(examples.length > 0 && { examples }),
    ...(["object", "array", LINES, LINE_BOXES].includes(type) && { json: type }),
  };
}

/** Fields of different names get different ids, also where their slugs are alike: "user_id" and "user.id". */
function paramsOfContract({ id: contractId, requestFields }: CatalogueContract): Param[] {
  const ids = new Map<string, string>();
  return requestFields
    .filter(
      ({ name, type = "", sensitive, fromPage }) =>
        name && !sensitive && !fromPage && !BUTTON_TYPES.includes(type),
    )
    .map((field) => {
      const param = inputFieldToParam(field, `api:${contractId}`);
      const isTaken = [...ids.values()].includes(param.id);
      const id = ids.get(param.name) ?? (isTaken ? `${param.id}-${ids.size + 1}` : param.id);
      ids.set(param.name, id);
      return { ...param, id };
    });
}

function mergeParams(params: readonly Param[]): Param[] {
  const merged = new Map<string, Param>();
  for (const param of params.filter(({ readonly, disabled }) => !readonly && !disabled)) {
    const first = merged.get(param.id) ?? param;
    merged.set(param.id, {
      ...first,
      required: first.required || param.required,
      options: first.options.length > 0 ? first.options : param.options,
      source: [...new Set([...first.source.split("+"), param.source])].join("+"),
    });
  }
  return [...merged.values()];
}

export function paramsFromAction({ selectors = [] }: SpecAction, contract: CatalogueContract | null) {
  const params = mergeParams([
    ...(contract ? paramsOfContract(contract) : []),
    ...selectors.filter(isPlainRecord).map((field) => inputFieldToParam(field, "selector")),
  ]);
  return {
    required: params.flatMap(({ id, required }) => (required ? id : [])),
    optional: params.flatMap(({ id, required }) => (required ? [] : id)),
    properties: Object.fromEntries(params.map((param) => [param.id, param])),
  };
}
