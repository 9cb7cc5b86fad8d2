import { existsSync } from "node:fs";
import path from "node:path";
import { readToolInput } from "../../shared/turn/index.ts";
import { fieldsOf, firstText, type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { isInsideFolder, WORK_FOLDER } from "../base/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../tools/index.ts";

const SAFE_GENERATED_TOP_LEVEL = [WORK_FOLDER, "generated-assets", "tmp", "temp"];
const STREAM = /^(?:\/dev\/(?:null|stdout|stderr|tty|fd\/\d+)|nul|\$null)$/i;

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
  readonly groundingPolicy: unknown;
}): WorkspaceWriteVerdict {
  const { projectPath, toolName, input } = request;
  const { required, allowNewTopLevel } = fieldsOf(request.groundingPolicy);
  if (!required) return { verdict: "allow", reason: "grounding_not_required" };
  if (allowNewTopLevel) return { verdict: "allow", reason: "greenfield_allowed" };
  const targets =
    toolName.toLowerCase() === "bash" ? targetsOfCommand(input) : targetsOfTool(toolName, input);
  const verdicts = targets.map((target) => assessTarget(projectPath, target));
  return (
    verdicts.find(({ verdict }) => verdict === "ask") ??
    verdicts[0] ?? { verdict: "allow", reason: "no_write_target" }
  );
}

function assessTarget(workspace: string, written: string): WorkspaceWriteVerdict {
  const target = path.resolve(workspace, written);
  if (!workspace || !isInsideFolder(workspace, target))
    return { verdict: "ask", reason: "target_outside_workspace", target: written };
  const [topLevel = ""] = path.relative(workspace, target).split(path.sep);
  if (SAFE_GENERATED_TOP_LEVEL.includes(topLevel))
    return { verdict: "allow", reason: "safe_generated_workspace", target };
  if (!existsSync(path.join(workspace, topLevel)))
    return { verdict: "ask", reason: "new_top_level_without_grounding", target };
  if (!existsSync(path.dirname(target)))
    return { verdict: "ask", reason: "new_nested_parent_without_grounding", target };
  return { verdict: "allow", reason: "existing_workspace_target", target };
}

function targetsOfTool(toolName: string, input: Readonly<LooseRecord>): string[] {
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
    .filter(Boolean);
}

/** What `mkdir`, `touch` and redirections make, seen from the folder that the command has reached by then. */
function targetsOfCommand(input: Readonly<LooseRecord>): string[] {
  let folder = textOf(input.workdir);
  const from = (file: string) => (path.isAbsolute(file) ? file : path.join(folder, file));
  const targets: string[] = [];
  for (const { words, outputs } of parseShellCommand(readToolInput(input, "command")).pipelines.flat()) {
    const [program, ...rest] = words;
    const operands = rest.filter((word) => !word.startsWith("-"));
    const made = program === "mkdir" || program === "touch" ? operands : [];
    targets.push(...[...made, ...outputs].filter((file) => !STREAM.test(file)).map(from));
    if (program === "cd") folder = from(operands[0] ?? "~");
  }
  return targets;
}
