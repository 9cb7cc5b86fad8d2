import type { ApiContract, JsonSchema } from "../../../shared/web-systems/index.ts";
import type { ContractSource } from "../model/index.ts";

export const MAX_CONTRACTS = 1000;
export const MAX_DATA_SCHEMAS = 500;

/** What one document that a system publishes about itself has given. */
export interface Published {
  readonly source: ContractSource;
  readonly contracts: readonly ApiContract[];
  readonly dataSchemas: Readonly<Record<string, JsonSchema>>;
  readonly warnings: readonly string[];
}
