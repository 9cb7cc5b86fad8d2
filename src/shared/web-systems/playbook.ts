/* What a run reads of a learned system's documents. The generator's records extend these. */

import type { ApiContract } from "./contract.ts";

/** In rising order. */
export const RISK_ORDER = ["read", "prepare", "submit", "destructive"] as const;
export type Risk = (typeof RISK_ORDER)[number];

export type Confirmation = "none" | "review" | "explicit";

export interface PlaybookContract {
  readonly id: string;
  /** An absolute URL. */
  readonly endpoint: string;
  readonly method: string;
  /** A `Risk`, unless the contract is only a hint. */
  readonly risk: string;
  readonly contentType: string;
  /** "static-form" for a form of a page. */
  readonly source?: string;
  readonly defaultQuery?: Readonly<Record<string, unknown>>;
  /** A field with `fromPage` is a hidden one of a form, whose value is read from `sourcePage` before each write. */
  readonly requestFields?: readonly {
    readonly name: string;
    /** What a box sends when it is ticked. */
    readonly ticked?: string;
    readonly fromPage?: boolean;
    readonly choosesRecord?: boolean;
  }[];
  /** What the buttons of a form say. */
  readonly submitButtons?: readonly string[];
  readonly sourcePage?: { readonly url: string };
  readonly turnedBy?: ApiContract["turnedBy"];
}

export interface PlaybookAction {
  /** "web." and the action's id. */
  readonly action: string;
  /** The ceiling of its operations. */
  readonly risk: Risk;
  readonly confirmation: Confirmation;
  readonly metadata: { readonly legacyActionId: string; readonly apiContractRefs: readonly string[] };
}

/** `web-system-playbook.json`: all that may ever happen against one system. */
export interface WebSystemPlaybook {
  readonly baseUrl: string;
  readonly allowedDomains: readonly string[];
  readonly apiContracts: readonly PlaybookContract[];
  readonly actions: readonly PlaybookAction[];
}

export interface Pagination {
  readonly mode: "page" | "offset" | "cursor";
  /** The query parameter that carries the page number, the offset or the cursor. */
  readonly param?: string;
  /** Dot paths into each page. */
  readonly itemsPath: string;
  readonly nextPath?: string;
  readonly start?: number;
  readonly size?: number;
  readonly maxPages?: number;
}

export interface ApiRequestOperation {
  readonly type: "apiRequest";
  readonly risk?: Risk;
  readonly contractId?: string;
  /** Absolute, or relative to the base URL. Without both, the contract's endpoint. */
  readonly url?: string;
  readonly path?: string;
  readonly method?: string;
  readonly query?: Readonly<Record<string, unknown>>;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: unknown;
  /** "form" sends the body form-encoded, anything else as JSON. */
  readonly contentType?: string;
  /** The members of the body that the page proposes, and that the caller has not chosen. */
  readonly proposed?: readonly string[];
  readonly expectStatus?: number;
  /** The server recognises a repetition by a key, so the write may be repeated after a network failure. */
  readonly idempotent?: boolean;
  readonly idempotencyHeader?: string;
  readonly pagination?: Pagination;
  /** Names for later placeholders, each with a dot path into the answer. */
  readonly bind?: Readonly<Record<string, string>>;
  /** Its texts are data: "{{name}}" in them is no placeholder. */
  readonly literal?: boolean;
  readonly label?: string;
  /** False keeps the answer out of the extracted texts. */
  readonly extract?: boolean;
  readonly maxChars?: number;
  readonly timeoutMs?: number;
}

/** A plan for one run. Plans that an agent writes may hold operations on a page too. */
export interface ActionPlan<Operation = ApiRequestOperation> {
  readonly action?: string;
  readonly operations: readonly Operation[];
  readonly fallbackOperations?: readonly Operation[];
  readonly rollbackOperations?: readonly Operation[];
  readonly params?: Readonly<Record<string, unknown>>;
}

/** Where the value of a sign-in header lies in the storage state. It never holds the value. */
export interface HeaderRule {
  readonly name: string;
  readonly source: "localStorage" | "sessionStorage" | "cookie";
  readonly key: string;
  /** The page in whose storage it was seen, which may call an API on another origin. */
  readonly origin?: string;
  /** The stored value is percent-encoded. */
  readonly decode?: boolean;
  /** A dot path, for a token inside a stored JSON text. Empty when that text is one JSON string. */
  readonly jsonPath?: string;
  /** The value is made of the members of a stored JSON record, joined and encoded as for HTTP's "Basic". */
  readonly joined?: boolean;
  /** "{{value}}" stands for the stored value. */
  readonly format: string;
}

/** A value that the pages send in the address, or as a member of the body, in place of a header. */
export interface ParameterRule extends HeaderRule {
  readonly in: "query" | "body";
}

export interface RefreshCandidate {
  readonly method: string;
  readonly endpoint: string;
}

/** A request that is no GET, and that a page has sent to show something. */
export interface ShownCall {
  /** Its method and address, with the operation that its body names. */
  readonly call: string;
  /** Of its query, and of a form or the top of a JSON object. */
  readonly members: readonly string[];
}

/** What learning has seen to read only, though no address says so. */
export interface SeenReads {
  /** Of pages. */
  readonly shownRoutes: readonly string[];
  readonly shownCalls: readonly ShownCall[];
}

export interface AuthRecipe extends SeenReads {
  /** The hosts that were allowed when it was learned. A token goes to no other, whatever a playbook allows. */
  readonly allowedDomains: readonly string[];
  readonly headerRules: readonly HeaderRule[];
  readonly parameterRules: readonly ParameterRule[];
  readonly refreshCandidates: readonly RefreshCandidate[];
}
