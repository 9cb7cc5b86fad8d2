import { fieldsOf } from "../values/index.ts";

/** Some systems send every answer with the status 200, and the true one inside. 0 when the body holds none. */
export function wrappedStatusOf(body: unknown): number {
  const { code, msg, message } = fieldsOf(body);
  return /^[45]\d\d$/.test(String(code)) && typeof (msg ?? message) === "string" ? Number(code) : 0;
}

const holdsSomething = (value: unknown) =>
  typeof value === "object" && value !== null ? Object.keys(value).length > 0 : Boolean(value);

/** Of JSON-RPC, GraphQL and many others. A record may have a field "error" too, but then it has more to say. */
function namesError(body: unknown): boolean {
  const { error, errors, result, data, ...rest } = fieldsOf(body);
  if (Object.values(fieldsOf(data)).some(holdsSomething) || holdsSomething(result)) return false;
  if (typeof error === "string") return error !== "" && Object.keys(rest).length <= 4;
  return holdsSomething(error) || (holdsSomething(errors) && typeof errors === "object");
}

/** Whether a JSON body says that the request has failed, whatever the status was. */
export function tellsOfFailure(body: unknown): boolean {
  const { ok, success } = fieldsOf(body);
  return ok === false || success === false || wrappedStatusOf(body) !== 0 || namesError(body);
}
