import {
  type ApiContract,
  holdsMutatingWord,
  isReadMethod,
  type JsonSchema,
  onlyReads,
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

/**
 * Whether calling it changes nothing. Its address alone may mislead: "/query" takes GraphQL mutations too, and a POST
 * to "/reports" may be named "createReport" or have a button "Save".
 */
export function isReadLikeContract(
  contract: Partial<
    Pick<ApiContract, "method" | "endpoint" | "risk" | "graphqlOperation" | "operationId">
  > & {
    readonly submitButtons?: readonly string[];
  },
): boolean {
  const { endpoint = "", risk = "", graphqlOperation, operationId = "", submitButtons = [] } = contract;
  const method = contract.method || "GET";
  if (graphqlOperation) return graphqlOperation === "query";
  if (!onlyReads({ method, url: endpoint })) return false;
  const isKnownRead = isReadMethod(method) || risk.toLowerCase() === "read";
  return isKnownRead || ![operationId, ...submitButtons].some(holdsMutatingWord);
}

/** Ids may shift from one learning to the next, and all GraphQL operations share one method and address. */
export function contractKey(
  contract: Partial<Pick<ApiContract, "method" | "endpoint" | "graphqlOperation" | "operationId">>,
): string {
  const { method, endpoint, graphqlOperation, operationId } = contract;
  const key = `${(method || "GET").toUpperCase()} ${endpoint}`;
  return graphqlOperation ? `${key} ${graphqlOperation} ${operationId}` : key;
}
