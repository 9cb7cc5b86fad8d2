import { isLearnedSystemTool, ownToolOf, readToolInput } from "../../shared/turn/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { BUILT_IN_TOOLS } from "./built-in-tools.ts";
import { fileNamedBy, READING_SERVER_TOOLS } from "./own-servers.ts";
import { DANGEROUS_SHELL_RE, researchCommandOf } from "./research-scripts.ts";
import type { ToolCall, ToolDefinition, ToolSemantics, ToolSemanticsFlags } from "./types.ts";

const UNKNOWN_TOOL = semanticsOf("unknown", {});

/** Our own tools. A tool whose name ends in one of these names is taken for the same thing. */
const registered = new Map(
  Object.entries(BUILT_IN_TOOLS).map(([name, flags]) => [name, semanticsOf(name, flags)]),
);
/** What other tool servers say of their tools: it holds for that very name only. */
const declared = new Map<string, ToolSemantics>();

function semanticsOf(name: string, flags: ToolSemanticsFlags): ToolSemantics {
  const { readOnly = false, destructive = false, externalSideEffect } = flags;
  const idempotent = flags.idempotent || readOnly;
  return Object.freeze({
    name,
    readOnly,
    destructive,
    idempotent,
    externalSideEffect: externalSideEffect ?? !readOnly,
    replaySafe: flags.replaySafe || (readOnly && idempotent && !destructive),
    evidenceKind: flags.evidenceKind || "tool_observation",
  });
}

const toolName = (name: unknown) => (typeof name === "string" ? name.trim().toLowerCase() : "");

/** Takes the annotations of our own tool servers' tools; definitions without them are left out. */
export function registerToolDefinitions(definitions: readonly ToolDefinition[]): void {
  for (const { name, annotations } of definitions) {
    const key = toolName(name);
    const flags = flagsOfAnnotations(annotations);
    if (key && flags) registered.set(key, tightened(registered.get(key), semanticsOf(key, flags)));
  }
}

function flagsOfAnnotations(annotations: unknown): ToolSemanticsFlags | null {
  if (!isPlainRecord(annotations)) return null;
  const readOnly = annotations.readOnlyHint === true;
  const destructive = annotations.destructiveHint === true;
  if (!readOnly && !destructive) return null;
  const { evidenceKind } = annotations;
  return {
    readOnly,
    destructive,
    idempotent: annotations.idempotentHint === true || readOnly,
    externalSideEffect: annotations.openWorldHint === true && !readOnly,
    ...(typeof evidenceKind === "string" && { evidenceKind }),
  };
}

/** A tool server may call a known tool more dangerous than we do, never safer. */
function tightened(known: ToolSemantics | undefined, stated: ToolSemantics): ToolSemantics {
  if (!known) return stated;
  return Object.freeze({
    ...known,
    readOnly: known.readOnly && stated.readOnly,
    destructive: known.destructive || stated.destructive,
    idempotent: known.idempotent && stated.idempotent,
    externalSideEffect: known.externalSideEffect || stated.externalSideEffect,
    replaySafe: known.replaySafe && stated.replaySafe,
  });
}

/** Never fails: a tool that nobody knows counts as one with side effects. */
export function resolveToolSemantics(tool: ToolCall | string): ToolSemantics {
  const call: ToolCall = isPlainRecord(tool) ? tool : { name: tool };
  const name = toolName(call.name || call.tool);
  if (/(?:^|[._])bash$/.test(name)) return shellSemantics(name, readToolInput(call.input, "command"));
  if (!name) return UNKNOWN_TOOL;

  const metadata = fieldsOf(call.metadata);
  const flags = flagsOfAnnotations(call.annotations ?? metadata.annotations);
  if (flags) {
    const stated = semanticsOf(name, flags);
    const known = registered.get(name);
    if (known) registered.set(name, tightened(known, stated));
    else declared.set(name, stated);
  }
  const known = registered.get(name) ?? declared.get(name) ?? inheritedSemantics(name);
  return known ?? semanticsOf(name, { readOnly: READING_SERVER_TOOLS.includes(name) });
}

function shellSemantics(name: string, command: string): ToolSemantics {
  const { evidenceKind, onlyResearches: replaySafe } = researchCommandOf(command);
  // A query may well be about `rm -rf`.
  const destructive = !replaySafe && DANGEROUS_SHELL_RE.test(command);
  return semanticsOf(name, {
    readOnly: replaySafe,
    destructive,
    externalSideEffect: !replaySafe,
    evidenceKind: evidenceKind || "command",
  });
}

const CHANGING_VERBS = new Set("mark clear delete add set send update create remove move".split(" "));

/** `mail_search` is a search; `mail_mark_read` only ends like one that reads. */
function inheritedSemantics(name: string): ToolSemantics | null {
  // Its name ends like the system's address, which says nothing about what it does there.
  if (isLearnedSystemTool(name)) return null;
  for (const { index } of name.matchAll(/[./:_]/g)) {
    // From the left, so the longest name comes first.
    const known = registered.get(name.slice(index + 1));
    if (!known) continue;
    const hasVerb = name
      .slice(0, index)
      .split(/[^a-z]+/)
      .some((part) => CHANGING_VERBS.has(part));
    return known.replaySafe && hasVerb ? null : known;
  }
  return null;
}

export function isReplaySafeTool(tool: ToolCall | string): boolean {
  return resolveToolSemantics(tool).replaySafe;
}

/** Whether a call may change files in a workspace. A web system that was learned has none there, and of a stranger's tool nobody knows. */
export function mayWriteFiles(tool: string, input: unknown): boolean {
  if (fileNamedBy(tool, fieldsOf(input))?.access === "write") return true;
  const own = ownToolOf(tool);
  if (own) return own.server.writingTools?.includes(own.tool) ?? false;
  // Without its input: the words of a command don't tell what it does.
  return !isLearnedSystemTool(tool) && !isReplaySafeTool(tool);
}

/** Whether a turn that made these calls may be run again without asking. */
export function isSideEffectFreeToolRun(tools: readonly ToolCall[] | null | undefined): boolean {
  return (tools ?? []).every(isReplaySafeTool);
}
