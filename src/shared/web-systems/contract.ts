/* One HTTP operation of a web system, as those who learn it write it down and those who call it read it. */

/** A published schema may hold any member of JSON Schema; these are the ones that we write and read. */
export interface JsonSchema {
  readonly type?: string | readonly string[];
  readonly properties?: Readonly<Record<string, JsonSchema>>;
  readonly required?: readonly string[];
  readonly items?: JsonSchema;
  readonly enum?: readonly unknown[];
  readonly examples?: readonly unknown[];
  readonly nullable?: boolean;
  readonly description?: string;
  readonly [member: string]: unknown;
}

/** A value with its texts and numbers replaced by words such as "<string>". */
export type Shape = string | number | boolean | readonly Shape[] | { readonly [member: string]: Shape };

export interface FieldOption {
  readonly label: string;
  readonly value: string;
  readonly type?: string;
}

/** Name and type of the field that says which of a form's buttons is pressed, since only its pair goes into the request. */
export const PRESSED_BUTTON = "pressed-button";

/**
 * Name and type of the field that says what a record is called. It is not sent: the user reads it before they agree, and
 * the page has to show it, since nobody knows a record by its id.
 */
export const RECORD_NAME = "record-name";

/** Type of a field that stands once in each line of a form, as those of an order do. */
export const LINES = "lines";

/** Type of a box that stands in each line of a form, such as the one that removes the line. */
export const LINE_BOXES = "line-boxes";

/** What a call would change in a form. A field that stands in several lines has a value for each of them. */
export interface FormChange {
  readonly name: string;
  readonly values: readonly {
    /** What the line is about. */
    readonly line?: string;
    readonly was: string;
    readonly is: string;
  }[];
}

/** What the page of a form says of a call that would send it. */
export interface FormLook {
  readonly changes: readonly FormChange[];
  /** Why the form does not take the call, so that the user would agree in vain. */
  readonly refusal?: string;
}

/** One input of an operation. */
export interface RequestField {
  /** As the system spells it. In a recorded JSON body "a.b" is the member `b` of `a`, and "a[].b" that of its items. */
  readonly name: string;
  /** "path", "query", "body", "formData" or "graphql-arg". Without it the method decides between query and body. */
  readonly in?: string;
  readonly type: string;
  readonly required: boolean;
  /** The only values that the system takes. From a published document, never from recorded traffic. */
  readonly enum?: readonly unknown[];
  /** Values seen in recorded traffic. They restrict nothing. */
  readonly examples?: readonly unknown[];
  /** Of a form's field. */
  readonly label?: string;
  readonly options?: readonly FieldOption[];
  /** Its value is a secret, which no tool asks for. */
  readonly sensitive?: boolean;
  /** A hidden field of a form, whose value its page gives. */
  readonly fromPage?: boolean;
  /** A hidden field of a form, whose value says on which record it acts. */
  readonly choosesRecord?: boolean;
}

export interface PaginationHint {
  readonly mode: "page" | "offset" | "cursor";
  readonly param: string;
  readonly itemsPath: string;
  readonly nextPath?: string;
  readonly start?: number;
}

export interface ApiContract {
  readonly id: string;
  /** "openapi", "graphql", "har", "probe" or "frontend-hint"; from a scan "static-form" or "network-observed". */
  readonly source: string;
  readonly authoritative?: boolean;
  /** An absolute address without its query; of a probe or a hint only the path. */
  readonly endpoint: string;
  readonly method: string;
  /** "read" or "submit"; of a hinted write "write", or "high" for DELETE. */
  readonly risk?: string;
  readonly operationId?: string;
  readonly summary?: string;
  readonly graphqlOperation?: "query" | "mutation";
  /** The operation that the body names, where one address takes them all. "*" for whichever the caller names. */
  readonly bodyOperation?: string;
  /** Members that the body has beside those of the request fields. */
  readonly fixedBody?: Readonly<Record<string, unknown>>;
  /**
   * The member of the body or the address that says which part of a list is asked for, and by how much it grows to the
   * next one. Without it the list begins at `first`.
   */
  readonly turnedBy?: { readonly name: string; readonly step: number; readonly first?: number } | undefined;
  readonly contentType?: string;
  readonly requestFields?: readonly RequestField[];
  readonly requestSchema?: JsonSchema;
  readonly responseSchema?: JsonSchema;
  readonly responseShape?: Shape;
  readonly deprecated?: boolean;
  readonly sourceDoc?: string;
  readonly observedStatuses?: readonly number[];
  readonly sampleCount?: number;
  readonly pagination?: PaginationHint;
  /** False for a hint that no request has confirmed. */
  readonly verified?: boolean;
  /** It acts on the one record that was open while learning, and no argument can name another. */
  readonly oneRecord?: true;
  /**
   * Of a form that acts on a record: its page, which holds what the caller leaves out. An open place in it is filled by
   * the endpoint's parameter or the field of that name.
   */
  readonly formPage?: string;
  /** Learning has seen that it only reads, though its address does not say so. */
  readonly seenToRead?: true;
  readonly confidence?: "high";
  readonly access?: "forbidden";
  readonly note?: string;
}
