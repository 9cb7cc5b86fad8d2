import { actionName } from "./action-texts.ts";
import type { Evidence, LearnedSourceMap } from "./evidence.ts";
import type { Operations } from "./operations.ts";

const MAX_HINT_SOURCES = 12;

export const API_STALE_SIGNALS = ["api_401", "api_403", "api_404", "api_status_mismatch"];

function apiHint({ path, methods, method, confidence, sources = [] }: LearnedSourceMap["apiHints"][number]) {
  return {
    path,
    methods: methods ?? (method ? [method] : []),
    confidence: confidence || "medium",
    sources: sources.slice(0, MAX_HINT_SOURCES),
    executable: false,
    reason:
      "Discovered in frontend JavaScript only; promote to a contract only after HAR/OpenAPI observes request and response shape.",
  };
}

/** `api-map.json`, from which the tool server takes the request of a capability. */
export function buildApiMap({ spec, discovered, sourceMap }: Evidence, { contracts, actions }: Operations) {
  return {
    schemaVersion: 1,
    systemId: spec.id,
    baseUrl: spec.baseUrl,
    allowedDomains: spec.allowedDomains,
    auth: {
      type: "browser-session-or-server-proxy",
      credentialStorage: "forbidden-in-skill-files",
      credentialHeadersInPlans: "forbidden",
    },
    sources: discovered?.sources ?? [],
    dataSchemas: discovered?.dataSchemas ?? {},
    apiHints: sourceMap?.apiHints.map(apiHint) ?? [],
    contracts: contracts.map((contract) => ({
      id: contract.id,
      method: contract.method,
      endpoint: contract.endpoint,
      risk: contract.risk,
      authoritative: Boolean(contract.authoritative),
      operationId: contract.operationId,
      summary: contract.summary,
      contentType: contract.contentType,
      requestFields: contract.requestFields,
      fixedBody: contract.fixedBody,
      requestSchema: contract.requestSchema,
      responseSchema: contract.responseSchema,
      responseShape: contract.responseShape,
      submitButtons: contract.submitButtons,
      source: contract.source,
      sourcePage: contract.sourcePage,
      capabilities: actions.flatMap((derived) =>
        derived.contract === contract ? actionName(derived.action) : [],
      ),
      staleSignals: API_STALE_SIGNALS,
    })),
  };
}
