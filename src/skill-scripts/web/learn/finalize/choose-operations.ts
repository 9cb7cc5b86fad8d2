import {
  type ApiContract,
  isUrlAllowed,
  joinUrl,
  looksLikeLoginUrl,
} from "../../../../shared/web-systems/index.ts";
import {
  contractKey,
  type FormContract,
  hasAnswered,
  isFullerForm,
  isReadLikeContract,
  recordPartOf,
  type ScanDocument,
} from "../../model/index.ts";
import { hashRouteOf, operationKey } from "../common/addresses.ts";
import { mayOpen } from "../common/scope.ts";
import { REDACTED } from "../common/secrets.ts";
import { firstOfEach } from "../common/texts.ts";
import { readablePages } from "../scan/scan-document.ts";
import { rankByUse } from "./rank-operations.ts";

/** Operations may take every place: unlike a button or a link, each is sure to give a tool that works. */
export const MAX_ACTIONS = 24;
/** Of these, so many are kept for writes when reads alone could fill them. */
const PLACES_FOR_WRITES = 7;

export interface ChosenOperations {
  readonly chosen: readonly ApiContract[];
  /** Learned, but without a place among the actions. */
  readonly leftOut: readonly ApiContract[];
}

/** Such a form is sent by a script, with a request that nobody has seen; or its GET changes something. */
const isNoPlainForm = ({ action, method, riskHint, submitButtons, fields }: FormContract, baseUrl: string) =>
  (method === "get" && fields.every(({ name }) => !name)) ||
  hashRouteOf(action) !== "" ||
  (method !== "get" && submitButtons.length === 0) ||
  (method === "get" && (riskHint === "mutating" || !mayOpen(baseUrl, { url: action })));

function canBeCalled(contract: ApiContract, { baseUrl, allowedDomains }: ScanDocument): boolean {
  const { endpoint, verified, graphqlOperation } = contract;
  const url = endpoint && joinUrl(baseUrl, endpoint);
  return (
    isUrlAllowed(url, allowedDomains) &&
    !looksLikeLoginUrl(url) &&
    verified !== false &&
    !url.includes(encodeURI(REDACTED)) &&
    !graphqlOperation &&
    hasAnswered(contract)
  );
}

/** Each operation once, as the contracts document has it, else as the scan has. */
function callableOperations(scan: ScanDocument, contracts: readonly ApiContract[]): ApiContract[] {
  const pages = readablePages(scan.pages);
  const forms = pages.flatMap(({ formContracts }) => formContracts);
  const unfit = new Set(
    forms.filter((form) => isNoPlainForm(form, scan.baseUrl)).map(({ apiContract }) => apiContract.id),
  );
  const scanned = [
    ...scan.apiContracts,
    ...pages.flatMap((page) => [
      ...page.networkContracts,
      ...page.formContracts.map((form) => form.apiContract),
    ]),
  ];
  // Of several forms with one address the skill's catalogue keeps the fullest, and the last of those, so the action
  // must name that one.
  const lastScanned = new Map<string, ApiContract>();
  for (const contract of scanned.filter(({ id, oneRecord }) => !oneRecord && !unfit.has(id))) {
    const key = contractKey(contract);
    const known = lastScanned.get(key);
    if (!known || !isFullerForm(known, contract)) lastScanned.set(key, contract);
  }
  const all = [...contracts, ...lastScanned.values()];
  const callable = all.filter((contract) => canBeCalled(contract, scan));
  return firstOfEach(callable, (contract) => {
    const { method, endpoint, bodyOperation } = contract;
    return operationKey(method, endpoint, scan.baseUrl, bodyOperation) + recordPartOf(contract);
  });
}

export function chooseOperations(scan: ScanDocument, contracts: readonly ApiContract[]): ChosenOperations {
  const operations = callableOperations(scan, contracts);
  const ranked = rankByUse(operations, scan);
  const reads = ranked.filter(isReadLikeContract);
  const writes = ranked.filter((contract) => !isReadLikeContract(contract));
  const chosenWrites = writes.slice(0, Math.max(PLACES_FOR_WRITES, MAX_ACTIONS - reads.length));
  const chosen = new Set([...reads.slice(0, MAX_ACTIONS - chosenWrites.length), ...chosenWrites]);
  return {
    chosen: operations.filter((contract) => chosen.has(contract)),
    leftOut: ranked.filter((contract) => !chosen.has(contract)),
  };
}
