/*
 * Turns the raw operations of a list into ones with final targets and risks. Each is first
 * normalized, then resolveTarget makes its address absolute and merges in the contract, and last
 * leastRiskOf judges the result. That order matters, because the least risk depends on the final
 * URL and method, which a contract may supply. One bad operation throws and so refuses the whole
 * list.
 */
import { fieldsOf, type LooseRecord } from "../../../../shared/values/index.ts";
import {
  isReadMethod,
  isUrlAllowed,
  type PlaybookContract,
  RECORD_NAME,
  type ReadJudge,
} from "../../../../shared/web-systems/index.ts";
import { textForm } from "./bindings.ts";
import { contractRiskOf, leastRiskOf } from "./least-risk.ts";
import { assertWithinRisk, exceeds, normalizeOperation, type PlanOperation } from "./operation.ts";
import type { ActionScope } from "./playbook.ts";

/**
 * No `contractId` is fine and gives a request without a contract, but an id that matches none is
 * an error.
 */
function resolveApiContract({ contractId }: PlanOperation, scope: ActionScope): PlaybookContract | undefined {
  if (!contractId) return undefined;
  const contract = scope.apiContracts.find(({ id }) => id === contractId);
  if (!contract) throw new Error(`apiRequest contractId was not found: ${contractId}`);
  return contract;
}

function resolveApiRequestUrl(
  operation: PlanOperation,
  contract: PlaybookContract | undefined,
  baseUrl: string,
) {
  // The plan's own address goes before the contract's endpoint, yet the contract still adds its
  // default query.
  const target = operation.url || operation.path || contract?.endpoint;
  if (!target) throw new Error("apiRequest target URL is missing");
  const url = new URL(target, baseUrl);
  // A tool call sends what its card has shown, and no more.
  const defaults = operation.literal ? {} : contract?.defaultQuery;
  // A page may open with a choice of its own, which only an empty field takes back. A browser sends that too.
  const isOpenSent = contract?.source === "static-form";
  // The plan's query overrides the defaults name by name: defaults of page 1 and size 20 with a
  // query of page 3 send page=3 and size=20. A null in the query takes a default back.
  for (const [name, value] of Object.entries({ ...defaults, ...fieldsOf(operation.query) })) {
    // A list repeats its name, so [1, 2] under "id" sends id=1&id=2, and an empty list sends
    // nothing.
    if (Array.isArray(value)) for (const item of value) url.searchParams.append(name, textForm(item));
    else if (value === "" ? isOpenSent : (value ?? "") !== "") url.searchParams.set(name, textForm(value));
  }
  return url.href;
}

/** The page of the record that the request is about: `url` or a field of the body fills each open place "{id}". */
function pageOfRecord(page: string, endpoint: string, url: string, body: LooseRecord): string {
  // Both addresses are cut at the same marks, so a place and its value share a position. With the
  // endpoint "/orders/{id}/edit" and a request to "/orders/42/edit", the place "{id}" in the page
  // becomes 42.
  const piecesOf = (address: string) => new URL(address, url).href.split(/[/?&;=#]/);
  const [places, given] = [piecesOf(endpoint), piecesOf(url)];
  return page.replace(/%7B(.+?)%7D/g, (place, name: string) => {
    const at = places.indexOf(place);
    // A value from the body still needs encoding. One cut from the URL is encoded already and must
    // not be encoded twice.
    return at < 0 ? encodeURIComponent(textForm(body[decodeURIComponent(name)])) : (given[at] ?? "");
  });
}

const MOST_RECORD_PAGES = 3;

/** The pages that take the record's id as that of its form does, and nothing else. Those of its own folder come first. */
function recordPagesFor(page: string, { apiContracts }: ActionScope): string[] {
  const place = /%7B.+?%7D/.exec(page)?.[0];
  if (!place) return [];
  // The name of the query parameter that holds the place, if one does. searchParams gives decoded
  // values, so the place is decoded for the comparison.
  const [param] =
    [...new URL(page).searchParams].find(([, value]) => value === decodeURIComponent(place)) ?? [];
  const pages = apiContracts.flatMap(({ endpoint, method, risk, requestFields = [] }) => {
    if (!isReadMethod(method) || risk !== "read") return [];
    // An endpoint with two places is passed over, since the form's page gives only one id. A
    // single place is renamed to that of the form's page, so that pageOfRecord fills both from the
    // same value.
    const [own, another] = endpoint.match(/%7B.+?%7D/g) ?? [];
    if (own) return another ? [] : endpoint.replace(own, place);
    return requestFields.some(({ name }) => name === param) ? `${endpoint}?${param}=${place}` : [];
  });
  const sharedWith = (other: string) => [...page].findIndex((letter, at) => letter !== other[at]);
  return [...new Set(pages)]
    .filter((one) => one !== page)
    .sort((left, right) => sharedWith(right) - sharedWith(left))
    .slice(0, MOST_RECORD_PAGES);
}

function formPageOf(
  { requestFields = [], source, sourcePage, endpoint, method = "GET", submitButtons = [] }: PlaybookContract,
  target: string,
  body: unknown,
  scope: ActionScope,
) {
  const names = requestFields.map(({ name }) => name);
  const hidden = requestFields.filter(({ fromPage }) => fromPage).map(({ name }) => name);
  const ticked = new Map(requestFields.flatMap(({ name, ticked }) => (ticked ? [[name, ticked]] : [])));
  const page = sourcePage?.url ?? "";
  const url = page && pageOfRecord(page, endpoint, target, fieldsOf(body));
  // Without hidden fields a form still takes the charset of its page.
  const needsPage = hidden.length > 0 || (source === "static-form" && !isReadMethod(method));
  const chosenBy = requestFields.filter(({ choosesRecord }) => choosesRecord).map(({ name }) => name);
  // An address that changed when its places were filled belongs to one record, as does a form with
  // the field RECORD_NAME.
  const isOfRecord = url !== page || names.includes(RECORD_NAME);
  const record = isOfRecord ? { chosenBy, buttons: submitButtons } : undefined;
  if (needsPage && isUrlAllowed(url, scope.allowedDomains)) {
    // The candidates are filled from the same request as the form's page. One outside the allowed
    // domains is dropped here and does not refuse the plan.
    const recordPages = recordPagesFor(page, scope)
      .map((one) => pageOfRecord(one, endpoint, target, fieldsOf(body)))
      .filter((one) => isUrlAllowed(one, scope.allowedDomains));
    return { url, names, hidden, ticked, record, recordPages };
  }
  // Reached when no page was returned above. A form tied to a record then stops the plan, while
  // any other goes on without a page.
  if (isOfRecord) throw new Error("The page of the record's form is outside allowedDomains");
  return undefined;
}

const postedSearches = ({ apiContracts }: ActionScope) =>
  apiContracts
    .filter(
      ({ source, method, risk }) => source === "static-form" && !isReadMethod(method) && risk === "read",
    )
    .map(({ endpoint }) => endpoint);

/** `place` begins the messages, as "fallbackOperations[2]". */
function resolveTarget(operation: PlanOperation, scope: ActionScope, place: string): PlanOperation {
  const { type, url, path } = operation;
  const allowed = (reference: string, what: string) => {
    // The check is on the resolved address and not on the written text, so a reference like
    // "//host/path" is judged by the host that it would reach.
    const { href } = new URL(reference, scope.baseUrl);
    if (!isUrlAllowed(href, scope.allowedDomains))
      throw new Error(`${place} ${what} is outside allowedDomains`);
    return href;
  };
  // `path` can stand in for `url`, except in waitForResponse, where it is ignored.
  const reference = url || (type === "waitForResponse" ? "" : path);
  if (type === "goto") return { ...operation, url: allowed(reference || scope.baseUrl, "target URL") };
  // fitsUrl compares a `url` for equality with the browser's full address, so a relative one would
  // never fit.
  if ((type === "waitForUrl" || type === "waitForResponse") && reference)
    return { ...operation, url: allowed(reference, `${type} target`) };
  if (type !== "apiRequest") return operation;

  const contract = resolveApiContract(operation, scope);
  const target = allowed(resolveApiRequestUrl(operation, contract, scope.baseUrl), "apiRequest target");
  // normalizeOperation saw only the method in the plan. A POST that comes from the contract first
  // shows up here, which is why the risks are compared again below.
  const method = (operation.method || contract?.method || "GET").toUpperCase();
  const contractRisk = contract ? contractRiskOf(contract, method) : "read";
  if (exceeds(contractRisk, scope.risk))
    throw new Error(`${place} API contract risk ${contractRisk} exceeds action risk ${scope.risk}`);
  return {
    ...operation,
    risk: exceeds(contractRisk, operation.risk) ? contractRisk : operation.risk,
    contractId: operation.contractId ?? "",
    method,
    url: target,
    contentType: operation.contentType || contract?.contentType || "json",
    formPage: contract && formPageOf(contract, target, operation.body, scope),
    turnedBy: contract?.turnedBy,
    searches: isReadMethod(method) ? postedSearches(scope) : [],
  };
}

/** Every target of the result is absolute and allowed, and every risk is the true one and within the action's. */
export function resolveOperations(
  scope: ActionScope,
  list: readonly unknown[],
  listName: string,
  reads: ReadJudge,
): PlanOperation[] {
  return list.map((raw, index) => {
    const operation = resolveTarget(
      normalizeOperation(raw, index, scope.risk),
      scope,
      `${listName}[${index}]`,
    );
    const leastRisk = leastRiskOf(operation, scope, reads);
    assertWithinRisk(index, leastRisk, scope.risk);
    // The risk is only ever raised. Under a "submit" action, a click claimed as "read" whose
    // labels do not say that it reads becomes "submit" and counts as a write. Under a "read"
    // action, the check above has already thrown.
    return exceeds(leastRisk, operation.risk) ? { ...operation, risk: leastRisk } : operation;
  });
}
