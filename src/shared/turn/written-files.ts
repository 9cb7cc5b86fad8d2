import { fieldsOf, listOf, textOf } from "../values/index.ts";
import { readToolInput } from "./tool-input.ts";

/** What a call does to one file. */
export interface WrittenFile {
  readonly path: string;
  readonly kind: "written" | "deleted";
  /** Where a patch moves the file: it is written there, and gone from `path`. */
  readonly movedTo?: string;
}

const FILE_WRITING_TOOLS = ["write", "edit", "multiedit", "notebookedit", "apply_patch", "patch"];

/** Tools of the engine that write the files which their input names. Others may write any file, or none. */
export const isFileWritingTool = (name = ""): boolean => FILE_WRITING_TOOLS.includes(name.toLowerCase());

/** The arguments that may hold the text of a patch. */
const PATCH_KEYS = ["patchText", "patch", "input", "content"];

const PATCHED_FILE = /^\*\*\* (Add|Update|Delete) File:(.*)(?:\r?\n\*\*\* Move to:(.*))?$/gm;

/** The files that the input of a file-writing tool names, or a permission request of one. Each as it stands there. */
export function writtenFiles(input: unknown): WrittenFile[] {
  const given = fieldsOf(input);
  // The engine's request for a patch has a list, and beside it one text of all the names.
  const listed = listOf(given.files).flatMap((file) => {
    const { type, movePath } = fieldsOf(file);
    return fileOf(readToolInput(file, "filePath"), type === "delete", textOf(movePath));
  });
  if (listed.length > 0) return listed;
  // What is written to a named file may be a text about patches.
  const named = fileOf(readToolInput(input, "filePath"), false);
  return named.length > 0 ? named : PATCH_KEYS.flatMap((key) => filesOfPatch(textOf(given[key])));
}

/** Every place that the call changes, both ends of a move among them. */
export const writtenPaths = (input: unknown): string[] => [
  ...new Set(writtenFiles(input).flatMap(({ path, movedTo }) => (movedTo ? [path, movedTo] : [path]))),
];

const filesOfPatch = (patch: string): WrittenFile[] =>
  [...patch.matchAll(PATCHED_FILE)].flatMap(([, change, path = "", movedTo = ""]) =>
    fileOf(path.trim(), change === "Delete", movedTo.trim()),
  );

function fileOf(path: string, isDeleted: boolean, movedTo = ""): WrittenFile[] {
  if (!path) return [];
  return [{ path, kind: isDeleted ? "deleted" : "written", ...(movedTo && { movedTo }) }];
}

const WRITTEN_TEXT = /<<-?\s*(['"]?)(\w+)\1[\s\S]*?\n\s*\2(?=\s|$)/g;

/** A command without the texts that it writes or hands on, which may name any file or number. */
export const withoutWrittenTexts = (command: string): string => command.replace(WRITTEN_TEXT, "");
