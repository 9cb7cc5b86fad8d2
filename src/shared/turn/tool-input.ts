import { type LooseRecord, textOf } from "../values/index.ts";

/**
 * The names under which tools take the same thing, the engine's own spelling first. Permission requests and
 * other tool servers spell them differently.
 */
export const TOOL_INPUT_KEYS = {
  filePath: ["filePath", "filepath", "file_path", "path", "target_file", "notebook_path", "file"],
  command: ["command", "cmd"],
  oldText: ["oldString", "old_string"],
  newText: ["newString", "new_string"],
} as const;

export type ToolInputField = keyof typeof TOOL_INPUT_KEYS;

/** What a tool call was given for a field, under whichever name; "" without it. */
export function readToolInput(input: unknown, field: ToolInputField): string {
  if (typeof input !== "object" || input === null) return "";
  for (const key of TOOL_INPUT_KEYS[field]) {
    const value = (input as Readonly<Record<string, unknown>>)[key];
    if (typeof value === "string" && value) return value;
  }
  return "";
}

/** All to whom a mail goes, copies and hidden copies too. */
export const mailRecipients = ({ to, cc, bcc }: LooseRecord): string =>
  [to, cc, bcc].flat().map(textOf).filter(Boolean).join(", ");

export interface TextEdit {
  readonly oldText: string;
  readonly newText: string;
}

/** The replacements that an edit call asks for; a multi-edit lists them under `edits`. */
export function readToolEdits(input: unknown): TextEdit[] {
  const list: unknown =
    typeof input === "object" && input !== null && "edits" in input ? input.edits : [input];
  if (!Array.isArray(list)) return [];
  return list
    .map((edit) => ({ oldText: readToolInput(edit, "oldText"), newText: readToolInput(edit, "newText") }))
    .filter((edit) => edit.oldText || edit.newText);
}
