import { existsSync } from "node:fs";
import path from "node:path";
import { readToolInput } from "../../shared/turn/index.ts";
import { fieldsOf, firstText, type LooseRecord, recordsOf } from "../../shared/values/index.ts";
import { isInsideFolder, WORK_FOLDER } from "../base/index.ts";
import { resolveToolSemantics } from "../tools/index.ts";

const SAFE_GENERATED_TOP_LEVEL = [WORK_FOLDER, "generated-assets", "tmp", "temp"];

export interface WorkspaceWriteVerdict {
  readonly verdict: "allow" | "ask";
  readonly reason: string;
  readonly target?: string;
}

/** Work on an existing workspace builds no new structure beside it unasked. Never denies by itself. */
export function assessWorkspaceWrite(request: {
  readonly projectPath: string;
  readonly toolName: string;
  readonly input: Readonly<LooseRecord>;
  /** Those that a command makes. */
  readonly newFolders?: readonly string[];
  readonly groundingPolicy: unknown;
  /** The user's own words. */
  readonly userRequest?: string | undefined;
}): WorkspaceWriteVerdict {
  const { projectPath, toolName, input, newFolders = [], userRequest = "" } = request;
  const { required, allowNewTopLevel } = fieldsOf(request.groundingPolicy);
  if (!required) return { verdict: "allow", reason: "grounding_not_required" };
  if (allowNewTopLevel) return { verdict: "allow", reason: "greenfield_allowed" };
  const targets = [
    ...newFolders.map((file) => ({ file, isFolder: true })),
    ...targetsOfTool(toolName, input),
  ];
  const verdicts = targets.map((target) => assessTarget(projectPath, target, userRequest));
  return (
    verdicts.find(({ verdict }) => verdict === "ask") ??
    verdicts[0] ?? { verdict: "allow", reason: "no_write_target" }
  );
}

interface Target {
  readonly file: string;
  readonly isFolder?: boolean;
}

/**
 * A new file or folder among others is as easily removed as any change. New structure is a folder at the top, or one that is made only
 * to hold what is wanted.
 */
function assessTarget(
  workspace: string,
  { file, isFolder = false }: Target,
  userRequest: string,
): WorkspaceWriteVerdict {
  const target = path.resolve(workspace, file);
  if (!workspace || !isInsideFolder(workspace, target))
    return { verdict: "ask", reason: "target_outside_workspace", target: file };
  const names = path.relative(workspace, target).split(path.sep);
  if (SAFE_GENERATED_TOP_LEVEL.includes(names[0] ?? ""))
    return { verdict: "allow", reason: "safe_generated_workspace", target };
  const folders = isFolder && names.length === 1 ? names : names.slice(0, -1);
  const first = folders.findIndex(
    (_, index) => !existsSync(path.join(workspace, ...names.slice(0, index + 1))),
  );
  const made = folders[first];
  if (made === undefined) return { verdict: "allow", reason: "existing_workspace_target", target };
  if (isNamedIn(userRequest, made)) return { verdict: "allow", reason: "named_in_request", target };
  const isTopLevel = first === 0;
  return {
    verdict: "ask",
    reason: isTopLevel ? "new_top_level_without_grounding" : "new_nested_parent_without_grounding",
    target,
  };
}

const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{M}]+/gu) ?? [];

/** Whether the request has a word of the name: whoever asks for a test, or the invoices, wants "tests", "invoices-2024". */
function isNamedIn(userRequest: string, name: string): boolean {
  const asked = wordsOf(userRequest);
  return wordsOf(path.parse(name).name).some((word) => asked.some((other) => isSameWord(word, other)));
}

function isSameWord(one: string, other: string): boolean {
  // Some scripts write a sentence without spaces.
  if (/\p{Script=Han}/u.test(one)) return other.includes(one);
  const isLong = Math.min(one.length, other.length) > 3;
  return one === other || (isLong && (one.startsWith(other) || other.startsWith(one)));
}

function targetsOfTool(toolName: string, input: Readonly<LooseRecord>): Target[] {
  if (resolveToolSemantics(toolName).readOnly) return [];
  // A patch lists its files.
  const listed = recordsOf(input.files);
  return (listed.length > 0 ? listed : [input])
    .map((file) =>
      firstText(
        file.movePath,
        readToolInput(file, "filePath"),
        file.targetPath,
        file.dest,
        file.destination,
        file.filename,
      ),
    )
    .filter(Boolean)
    .map((file) => ({ file }));
}
