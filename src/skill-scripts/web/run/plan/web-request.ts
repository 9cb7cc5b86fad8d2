import { isPlainRecord } from "../../../../shared/values/index.ts";
import { isReadMethod, type WebRequest } from "../../../../shared/web-systems/index.ts";
import { textForm } from "./bindings.ts";
import { formIn } from "./form-encoding.ts";
import { isForm, methodOf, type OperationFields, type PlanOperation } from "./operation.ts";

/** A list repeats its name, and a member of a member has a dotted one, as the learned fields spell it. */
function formPairs(value: unknown, name = ""): [string, string][] {
  if (Array.isArray(value)) return value.flatMap((item) => formPairs(item, name));
  if (!isPlainRecord(value)) return [[name, textForm(value ?? "")]];
  return Object.entries(value).flatMap(([key, member]) => formPairs(member, name ? `${name}.${key}` : key));
}

export function requestOf(operation: OperationFields & Pick<PlanOperation, "formCharset">): WebRequest {
  const { url = "", body, formCharset = "utf-8" } = operation;
  const method = methodOf(operation);
  const named = Object.entries(operation.headers ?? {}).map(([name, value]) => [name.toLowerCase(), value]);
  const headers: Record<string, string> = Object.fromEntries(named);
  if (isReadMethod(method) || body === undefined) return { url, method, headers };
  headers["content-type"] ??= isForm(operation) ? "application/x-www-form-urlencoded" : "application/json";
  if (!isForm(operation)) return { url, method, headers, body: JSON.stringify(body) };
  const form = String(new URLSearchParams(typeof body === "string" ? body : formPairs(body)));
  // As a browser ends its lines: else a text that nobody has touched would count as changed.
  return { url, method, headers, body: formIn(formCharset, form.replace(/(?<!%0D)%0A/g, "%0D%0A")) };
}
