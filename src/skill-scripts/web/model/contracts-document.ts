import { fieldsOf, listOf } from "../../../shared/values/index.ts";
import {
  type ApiContract,
  holdsMutatingWord,
  isReadMethod,
  type JsonSchema,
  mayOpenWhileLearning,
  onlyReads,
  saysItReads,
} from "../../../shared/web-systems/index.ts";

export type ContractSource =
  | {
      readonly kind: "openapi3" | "swagger2";
      readonly url: string;
      readonly title: string;
      readonly version: string;
      readonly endpointCount: number;
    }
  | { readonly kind: "graphql"; readonly url: string; readonly endpointCount: number }
  | { readonly kind: "har"; readonly endpointCount: number; readonly mergedNew: number }
  | {
      readonly kind: "probe";
      readonly endpointCount: number;
      readonly mergedNew: number;
      readonly stats: Readonly<Record<string, number>>;
    };

/** `api-contracts.json`. Discovery writes it first; later writers only add operations that it lacks. */
export interface ContractsDocument {
  readonly ok: true;
  readonly schemaVersion: 1;
  /** Only when discovery made the file. */
  readonly generatedAt?: string;
  readonly baseUrl: string;
  readonly allowedDomains: readonly string[];
  readonly sources: readonly ContractSource[];
  readonly contracts: readonly ApiContract[];
  readonly dataSchemas: Readonly<Record<string, JsonSchema>>;
  readonly coverage: Readonly<Record<string, number>>;
  readonly warnings: readonly string[];
}

/** A GET is named after what it answers as often as after what it does. */
const ordersInName = (name: string) => !mayOpenWhileLearning({ text: name, isLink: true });

/**
 * Whether calling it changes nothing. Its address alone may mislead: "/query" takes GraphQL mutations too, and a POST
 * to "/reports" may be named "createReport" or have a button "Save".
 */
export function isReadLikeContract(
  contract: Partial<
    Pick<
      ApiContract,
      | ("method" | "endpoint" | "risk" | "graphqlOperation" | "operationId" | "summary")
      | ("bodyOperation" | "formPage" | "seenToRead")
    >
  > & {
    readonly submitButtons?: readonly string[];
  },
): boolean {
  const { endpoint = "", graphqlOperation, bodyOperation, operationId = "", summary = "" } = contract;
  const method = contract.method || "GET";
  if (graphqlOperation) return graphqlOperation === "query";
  // The true parameters come with the call, which the executor judges again.
  if (bodyOperation) return bodyOperation !== "*" && contract.risk === "read";
  if (contract.seenToRead) return true;
  if (contract.formPage || !onlyReads({ method, url: endpoint })) return false;
  const names = [operationId.split(/[._]/).at(-1) ?? "", operationId];
  if (names.some((name) => saysItReads(name))) return true;
  const told = [operationId, summary.split(" ")[0] ?? ""];
  // The button "Apply" of a GET only filters a list.
  if (isReadMethod(method)) return !told.some(ordersInName);
  return ![...told, ...(contract.submitButtons ?? [])].some(holdsMutatingWord);
}

const isSuccess = (status: unknown) => typeof status === "number" && status >= 200 && status < 300;

/** False for an operation to which the system has never answered but with a failure. */
export function hasAnswered(contract: object): boolean {
  const { observedStatuses, status } = fieldsOf(contract);
  const statuses = observedStatuses ?? (status === undefined ? [] : [status]);
  return listOf(statuses).length === 0 || listOf(statuses).some(isSuccess);
}

/** What the forms of a record do is often sent to one address, with that which creates a record, and only the buttons differ. */
export const recordPartOf = (contract: {
  readonly formPage?: string | undefined;
  readonly submitButtons?: readonly string[];
}): string => (contract.formPage ? ` ${JSON.stringify(contract.submitButtons ?? [])}` : "");

/** Ids may shift from one learning to the next, and all operations of GraphQL or JSON-RPC share one method and address. */
export function contractKey(
  contract: Partial<
    Pick<
      ApiContract,
      "method" | "endpoint" | "graphqlOperation" | "operationId" | "bodyOperation" | "formPage"
    >
  > & { readonly submitButtons?: readonly string[] },
): string {
  const { method, endpoint, graphqlOperation, operationId, bodyOperation } = contract;
  const key = `${(method || "GET").toUpperCase()} ${endpoint}${recordPartOf(contract)}`;
  if (bodyOperation) return `${key} ${bodyOperation}`;
  return graphqlOperation ? `${key} ${graphqlOperation} ${operationId}` : key;
}

interface RecordedForm {
  readonly source?: string;
  readonly requestFields?: readonly unknown[];
}

/** A mere button of the menu often posts to the address of the form that it opens. */
export function isFullerForm(one: RecordedForm, other: RecordedForm): boolean {
  const areForms = one.source === "static-form" && other.source === "static-form";
  return areForms && (one.requestFields?.length ?? 0) > (other.requestFields?.length ?? 0);
}
