/** What a tool call did to the world, as far as its name, annotations and input tell. */
export interface ToolSemantics {
  /** In lower case. */
  readonly name: string;
  readonly readOnly: boolean;
  /** Changes or removes what was there. */
  readonly destructive: boolean;
  /** Running it twice has the effect of running it once. */
  readonly idempotent: boolean;
  /** May act outside the conversation. */
  readonly externalSideEffect: boolean;
  /** A turn that ran it may be run again without asking. */
  readonly replaySafe: boolean;
  /** What its result proves, `file_read` for instance; "tool_observation" when nothing more is known. */
  readonly evidenceKind: string;
}

/** What a registration states; the rest follows from it. */
export type ToolSemanticsFlags = Partial<Omit<ToolSemantics, "name">>;

/** A tool server's own word about its tool, by the Model Context Protocol. */
export interface ToolAnnotations {
  readonly readOnlyHint?: boolean;
  readonly destructiveHint?: boolean;
  readonly idempotentHint?: boolean;
  readonly openWorldHint?: boolean;
  /** Only our own tool servers set it. */
  readonly evidenceKind?: string;
}

export interface ToolDefinition {
  readonly name: string;
  readonly annotations?: ToolAnnotations;
}

/** Members come from the engine and from stored turns, so their types are not promised. */
export interface ToolCall {
  readonly name?: unknown;
  readonly tool?: unknown;
  readonly input?: unknown;
  readonly annotations?: unknown;
  readonly metadata?: unknown;
}

/**
 * How far a piece of work is. Skills choose the members themselves; `formatWorkProgressDetail` knows those that
 * are shown.
 */
export type WorkProgress = Readonly<Record<string, unknown>>;
