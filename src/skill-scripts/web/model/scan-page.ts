/* What a scan keeps of one page: its structure and labels, never the value of a field or of a request. */
import type {
  ApiContract,
  FieldOption,
  RequestField,
  Shape,
  ShownCall,
} from "../../../shared/web-systems/index.ts";

export type LearningMode = "read-only" | "contract-probe" | "test-lab";
export type RiskHint = "read" | "mutating";

export interface FieldRecord {
  readonly label: string;
  readonly tag: string;
  readonly type: string;
  readonly name: string;
  readonly placeholder: string;
  readonly autocomplete: string;
  readonly required: boolean;
  readonly disabled: boolean;
  readonly readonly: boolean;
  readonly options: readonly FieldOption[];
  /** How the page's request writes what is entered here. */
  readonly examples?: readonly string[];
  /** A hidden field with what may be a record's id. */
  readonly holdsRecord?: true;
  /** It stands in a line of a table with headings. */
  readonly isInLine?: true;
}

export interface FormRecord {
  readonly label: string;
  /** Empty when it lies outside the allowed domains. */
  readonly action: string;
  readonly method: string;
  readonly submitButtons: readonly string[];
  /** What the form sends with each of its buttons, as "name=value". Empty for a button without a name. */
  readonly pressed: readonly FieldOption[];
  readonly fields: readonly FieldRecord[];
  readonly fieldCount: number;
  readonly riskHint: RiskHint;
  /** Its page gives the same values without its scripts, so a program can send the form as it stands. */
  readonly isWrittenOut?: true;
  /** The page's scripts have made it or send it, and nobody knows what they send. */
  readonly isScripted?: true;
  /** It holds what is stored of a record, or only has buttons. */
  readonly showsRecord?: true;
  /** The hidden field that says on which record the form acts. */
  readonly recordField?: string;
}

export interface StaticFormApiContract extends ApiContract {
  readonly source: "static-form";
  readonly requestFields: readonly RequestField[];
  readonly submitButtons: readonly string[];
  readonly knownStaticEndpoint: boolean;
  readonly needsSubmitProbe: boolean;
  readonly learningMode: LearningMode;
  readonly testEnvironment: string;
  readonly probePolicy: Readonly<Record<string, boolean>>;
}

export interface FormContract extends FormRecord {
  readonly id: string;
  readonly executionPolicy: {
    readonly learnOnly: boolean;
    readonly fillDraftAllowed: boolean;
    readonly canSubmitDuringLearning: boolean;
    readonly submitRequiresConfirmation: boolean;
  };
  readonly apiContract: StaticFormApiContract;
}

/** A request that the page's own scripts sent. */
export interface NetworkContract extends ApiContract {
  readonly source: "network-observed";
  readonly resourceType: string;
  readonly status: number;
  /** Those of the query come first. */
  readonly requestFields: readonly RequestField[];
  readonly requestBodyShape: Shape;
  readonly queryFieldCount: number;
  readonly observedUrlPattern: string;
  readonly learningMode: LearningMode;
  readonly probePolicy: Readonly<Record<string, boolean>>;
}

export interface InteractionCandidate {
  readonly scanId: string;
  readonly text: string;
  readonly tag: string;
  readonly role: string;
  readonly type: string;
  readonly ariaExpanded: string;
  readonly ariaControls: string;
  readonly url: string;
  readonly insideForm: boolean;
  readonly riskHint: RiskHint;
  readonly reason: string;
}

export interface ActionCandidate {
  readonly kind: "button" | "form" | "link";
  readonly label: string;
  readonly riskHint: RiskHint;
  /** Of a form. */
  readonly method?: string;
  readonly fieldCount?: number;
  readonly submitButtons?: readonly string[];
  /** Of a link. */
  readonly targetUrl?: string;
  readonly sourceUrl: string;
}

export interface BusinessObject {
  readonly id: string;
  readonly name: string;
  readonly source: "scan";
  readonly sourceUrl: string;
  readonly fields: readonly {
    readonly name: string;
    readonly type?: string;
    readonly required?: boolean;
    readonly options?: readonly FieldOption[];
    readonly source: "page-input" | "form-field" | "table-header";
    readonly formLabel?: string;
    readonly confidence: "medium" | "high";
  }[];
}

interface Link {
  readonly text: string;
  readonly url: string;
  /** It stands in a row of a list. */
  readonly inRow?: true;
}

export interface ScanPageRecord {
  readonly id: string;
  readonly url: string;
  readonly urlPattern: string;
  readonly title: string;
  readonly language: string;
  readonly textSample: string;
  readonly headings: readonly { readonly level: string; readonly text: string }[];
  readonly landmarks: readonly { readonly role: string; readonly text: string }[];
  readonly navItems: readonly Link[];
  readonly links: readonly Link[];
  readonly buttons: readonly { readonly text: string; readonly type: string; readonly riskHint: RiskHint }[];
  readonly inputs: readonly FieldRecord[];
  readonly forms: readonly FormRecord[];
  readonly formContracts: readonly FormContract[];
  readonly tables: readonly {
    readonly caption: string;
    readonly headers: readonly string[];
    readonly rowCount: number;
  }[];
  readonly iframes: readonly { readonly title: string; readonly src: string }[];
  readonly interactionCandidates: readonly InteractionCandidate[];
  readonly metrics: Readonly<Record<string, number>>;
  readonly accessibilityTree: string;
  readonly actionCandidates: readonly ActionCandidate[];
  readonly businessObjects: readonly BusinessObject[];
  readonly fingerprint: string;
  readonly networkContracts: readonly NetworkContract[];
  /** The request that brought what the page shows; empty when it was not found. Only when the page itself did not. */
  readonly filledBy?: string;
  /** What the page sent, or a form of it sends, that only reads though its address does not say so. */
  readonly shownCalls?: readonly ShownCall[];
  /** Of a page that a click led to, with what was clicked. */
  readonly source?: "interactive-readonly";
  readonly sourceInteraction?: object;
  readonly error?: undefined;
}

/** Of a sign-in wall the whole page is kept, of the others only the address. */
export interface FailedPageRecord extends Partial<Omit<ScanPageRecord, "error">> {
  readonly url: string;
  readonly error: "TIMEOUT" | "PAGE_ERROR" | "AUTH_NOT_RESTORED";
  readonly detail?: string;
}
