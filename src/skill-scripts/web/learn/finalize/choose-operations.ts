import { fieldsOf } from "../../../../shared/values/index.ts";
import {
  type ApiContract,
  isUrlAllowed,
  joinUrl,
  looksLikeLoginUrl,
} from "../../../../shared/web-systems/index.ts";
import { type FormContract, isReadLikeContract, type ScanDocument } from "../../model/index.ts";
import { hashRouteOf, operationKey } from "../common/addresses.ts";
import { mayOpen } from "../common/scope.ts";
import { firstOfEach } from "../common/texts.ts";
import { readablePages } from "../scan/scan-document.ts";

const MAX_OPERATIONS = 16;
/** Of these, so many are kept for writes when reads alone could fill them. */
const PLACES_FOR_WRITES = 5;

export interface ChosenOperations {
  readonly chosen: readonly ApiContract[];
  /** Learned, but without a place among the actions. */
  readonly leftOut: readonly ApiContract[];
}

const isSuccess = (status: unknown) => typeof status === "number" && status >= 200 && status < 300;

/** Such a form is sent by a script, with a request that nobody has seen; or its GET changes something. */
const isNoPlainForm = ({ action, method, riskHint }: FormContract, baseUrl: string) =>
  hashRouteOf(action) !== "" ||
  (method === "get" && (riskHint === "mutating" || !mayOpen(baseUrl, { url: action })));

function canBeCalled(contract: ApiContract, { baseUrl, allowedDomains }: ScanDocument): boolean {
  const { endpoint, verified, graphqlOperation, observedStatuses } = contract;
  const url = endpoint && joinUrl(baseUrl, endpoint);
  const { status } = fieldsOf(contract);
  const statuses = observedStatuses ?? (status === undefined ? [] : [status]);
  const hasAnswered = statuses.length === 0 || statuses.some(isSuccess);
  return (
    isUrlAllowed(url, allowedDomains) &&
    !looksLikeLoginUrl(url) &&
    verified !== false &&
    !graphqlOperation &&
    hasAnswered
  );
}

/** Each operation once, as its first source has it. */
function callableOperations(scan: ScanDocument, contracts: readonly ApiContract[]): ApiContract[] {
  const pages = readablePages(scan.pages);
  const forms = pages.flatMap(({ formContracts }) => formContracts);
  const unfit = new Set(
    forms.filter((form) => isNoPlainForm(form, scan.baseUrl)).map(({ apiContract }) => apiContract.id),
  );
  const all = [
    ...contracts,
    ...scan.apiContracts,
    ...pages.flatMap(({ networkContracts }) => networkContracts),
    ...forms.map(({ apiContract }) => apiContract),
  ];
  const callable = all.filter((contract) => !unfit.has(contract.id) && canBeCalled(contract, scan));
  return firstOfEach(callable, ({ method, endpoint }) => operationKey(method, endpoint, scan.baseUrl));
}

/**
 * A crawl meets menus and settings before the records that people ask about. So what answers with data comes first,
 * then the addresses of lists, to which a system also posts their new records.
 */
function byUse(operations: readonly ApiContract[], scan: ScanDocument): ApiContract[] {
  const placeOf = (url: string) => operationKey("GET", url, scan.baseUrl);
  const lists = readablePages(scan.pages).filter(({ tables }) =>
    tables.some(({ headers, rowCount }) => headers.length > 1 && rowCount > 0),
  );
  const listPlaces = new Set(lists.map(({ url }) => placeOf(url)));
  const rankOf = ({ authoritative, responseSchema, responseShape, endpoint }: ApiContract) => {
    if (authoritative || responseSchema || fieldsOf(responseShape).type === "json") return 0;
    return listPlaces.has(placeOf(endpoint)) ? 1 : 2;
  };
  return operations.toSorted((left, right) => rankOf(left) - rankOf(right));
}

export function chooseOperations(scan: ScanDocument, contracts: readonly ApiContract[]): ChosenOperations {
  const operations = callableOperations(scan, contracts);
  const ranked = byUse(operations, scan);
  const reads = ranked.filter(isReadLikeContract);
  const writes = ranked.filter((contract) => !isReadLikeContract(contract));
  const chosenWrites = writes.slice(0, Math.max(PLACES_FOR_WRITES, MAX_OPERATIONS - reads.length));
  const chosen = new Set([...reads.slice(0, MAX_OPERATIONS - chosenWrites.length), ...chosenWrites]);
  return {
    chosen: operations.filter((contract) => chosen.has(contract)),
    leftOut: ranked.filter((contract) => !chosen.has(contract)),
  };
}
