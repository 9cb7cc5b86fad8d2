/*
 * Joins what one learning pass has found to the stored document of contracts. A stored value is
 * first turned into a usable document, then the pass's contracts are added where their operation
 * is still unknown, under an id that is not yet taken. The result is a new object; the given
 * document is not changed.
 */
import { createHash } from "node:crypto";
import { fieldsOf, listOf } from "../../../../shared/values/index.ts";
import type { ApiContract } from "../../../../shared/web-systems/index.ts";
import type { ContractSource, ContractsDocument } from "../../model/index.ts";
import { operationKey } from "../common/addresses.ts";
import type { Scope } from "../common/scope.ts";

/** What one pass has learned. */
export interface ContractsPass {
  readonly contracts: readonly ApiContract[];
  readonly warnings: readonly string[];
  readonly coverage: Readonly<Record<string, number>>;
  /**
   * Called during the merge, since mergedNew is known only then.
   */
  source(counts: { endpointCount: number; mergedNew: number }): ContractSource;
}

/** The stored document, or an empty one when `stored` is none or tells of a failure. */
export function contractsDocumentOf(stored: unknown, { baseUrl, allowedDomains }: Scope): ContractsDocument {
  const lists = { sources: [], contracts: [], dataSchemas: {}, coverage: {}, warnings: [] };
  const empty: ContractsDocument = { ok: true, schemaVersion: 1, baseUrl, allowedDomains, ...lists };
  const fields = fieldsOf(stored);
  // One malformed contract discards the whole stored document. Otherwise stored fields win, and
  // the empty ones fill in what is absent.
  return fields.ok === true && listOf(fields.contracts).every(isContract) ? { ...empty, ...fields } : empty;
}

export function isContract(value: unknown): value is ApiContract {
  const { method, endpoint } = fieldsOf(value);
  return typeof method === "string" && typeof endpoint === "string";
}

/** "/user-list" and "/user/list" give one id, and an action would be bound to whichever comes first. */
function withFreeId(contract: ApiContract, taken: readonly ApiContract[]): ApiContract {
  if (!taken.some(({ id }) => id === contract.id)) return contract;
  const digest = createHash("sha256")
    .update(`${contract.method} ${contract.endpoint} ${contract.bodyOperation}`)
    .digest("hex");
  // At most 73 + 1 + 6 = 80 characters. The suffix depends on the operation alone, so it comes out
  // the same in each run.
  return { ...contract, id: `${contract.id.slice(0, 73)}-${digest.slice(0, 6)}` };
}

/** The document only grows: an operation that it holds stays as it is. */
export function mergeContracts(document: ContractsDocument, pass: ContractsPass): ContractsDocument {
  const keyOf = ({ method, endpoint, bodyOperation }: ApiContract) =>
    operationKey(method, endpoint, document.baseUrl, bodyOperation);
  const contracts = [...document.contracts];
  const known = new Set(contracts.map(keyOf));
  for (const contract of pass.contracts) {
    // The growing list is passed, so ids added earlier in this pass count as taken too.
    if (!known.has(keyOf(contract))) contracts.push(withFreeId(contract, contracts));
    // Of two contracts for one operation in the same pass, the first is kept.
    known.add(keyOf(contract));
  }
  // With 5 stored and 3 in the pass, 1 of them known, this is 2, and the coverage below starts
  // from 7 endpoints.
  const mergedNew = contracts.length - document.contracts.length;
  return {
    ...document,
    sources: [...document.sources, pass.source({ endpointCount: pass.contracts.length, mergedNew })],
    contracts,
    coverage: { ...document.coverage, endpointCount: contracts.length, ...pass.coverage },
    warnings: [...document.warnings, ...pass.warnings],
  };
}
