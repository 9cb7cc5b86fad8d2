import { fieldsOf } from "../values/index.ts";

/** Some systems send every answer with the status 200, and the true one inside. 0 when the body holds none. */
export function wrappedStatusOf(body: unknown): number {
  const { code, msg, message } = fieldsOf(body);
  return /^[45]\d\d$/.test(String(code)) && typeof (msg ?? message) === "string" ? Number(code) : 0;
}

/** Whether a JSON body says that the request has failed, whatever the status was. */
export function tellsOfFailure(body: unknown): boolean {
  const { ok, success } = fieldsOf(body);
  return ok === false || success === false || wrappedStatusOf(body) !== 0;
}
