/* The page of a form, of which a request takes what its caller leaves out. */
import { fieldsOf, textOf } from "../../../../shared/values/index.ts";
import {
  type FormChange,
  isReadMethod,
  PRESSED_BUTTON,
  RECORD_NAME,
} from "../../../../shared/web-systems/index.ts";
import { methodOf, type PlanOperation } from "../plan/operation.ts";
import { assertNotStale, exchange, readingOnly, type Transport } from "./exchange.ts";
import { changesOfForm, type FormAndValues, filledForm } from "./fill-form.ts";
import { saidBesideLinkTo, saysName } from "./html.ts";

/** What the pages of a record say of it that link to its form. */
async function saidOnRecordPages(
  transport: Transport,
  { url, recordPages }: NonNullable<PlanOperation["formPage"]>,
): Promise<string> {
  for (const address of recordPages) {
    const request = { url: address, method: "GET", headers: {} };
    const page = await exchange(readingOnly(transport), request).catch(() => null);
    const said = page?.ok ? saidBesideLinkTo(url, { html: page.directPage, url: address }) : "";
    if (said) return said;
  }
  return "";
}

/** The token against forged requests belongs to the session, so the form's page is read anew each time. */
async function readFormPage(transport: Transport, operation: PlanOperation) {
  const { formPage, url = "" } = operation;
  if (!formPage) return undefined;
  const page = await exchange(readingOnly(transport), { url: formPage.url, method: "GET", headers: {} });
  assertNotStale(page);
  if (!page.ok) throw new Error(`The page of the form responded ${page.status}, so nothing was sent`);
  const name = textOf(fieldsOf(operation.body)[RECORD_NAME]);
  const shownElsewhere = saysName(page.text, name) ? "" : await saidOnRecordPages(transport, formPage);
  const document = { html: page.text, url: formPage.url };
  const fields = { ...formPage, method: methodOf(operation).toLowerCase() };
  const filledWith = (values: Readonly<Record<string, unknown>>): FormAndValues => [
    document,
    url,
    fields,
    values,
    shownElsewhere,
  ];
  return { page, filledWith };
}

export async function withFormFields(transport: Transport, operation: PlanOperation): Promise<PlanOperation> {
  const read = await readFormPage(transport, operation);
  if (!read) {
    const { [PRESSED_BUTTON]: label, ...body } = fieldsOf(operation.body);
    return label === undefined ? operation : { ...operation, body };
  }
  const { page, filledWith } = read;
  const sent = (values: Readonly<Record<string, unknown>>) =>
    String(new URLSearchParams(filledForm(...filledWith(values))));
  const ofPage = { formCharset: page.charset, formHtml: page.text };
  if (!isReadMethod(methodOf(operation)))
    return { ...operation, ...ofPage, body: sent(fieldsOf(operation.body)) };
  const target = new URL(operation.url ?? "");
  const given = [...target.searchParams.keys()].map((name) => [name, target.searchParams.getAll(name)]);
  target.search = sent(Object.fromEntries(given));
  return { ...operation, ...ofPage, url: target.href };
}

/** What a write would change on the page of its form. Nothing is sent. */
export async function formChangesBy(transport: Transport, operation: PlanOperation): Promise<FormChange[]> {
  const read = await readFormPage(transport, operation);
  return read ? changesOfForm(...read.filledWith(fieldsOf(operation.body))) : [];
}
