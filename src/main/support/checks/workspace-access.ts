/*
 * Tests by real writing whether the workspace and the data folder are open to the application. The
 * probe gives an error code for each folder, accessFinding keeps the codes that mean a refusal,
 * and the platform decides which guidance goes with them.
 */
import { accessSync, constants, existsSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { DiagnosticCheck } from "../../../shared/channels/index.ts";
import { errorCode } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { checkOf, type Finding, type FindingCode } from "../finding.ts";

/**
 * Other failures, such as EBUSY, say nothing about permission and count as passed.
 */
const REFUSALS = ["EPERM", "EACCES", "EROFS"];
const GUIDANCE: Partial<Record<NodeJS.Platform, FindingCode>> = {
  darwin: "DIAG_ACCESS_DENIED_MAC",
  win32: "DIAG_ACCESS_DENIED_WINDOWS",
};

/** Writes and deletes a file in the workspace and in the data folder: only that shows what the system forbids. */
export function workspaceAccessCheck({ workspacePath = "" }: { workspacePath?: string }): DiagnosticCheck {
  return checkOf("workspace.access", accessFinding(workspacePath.trim()));
}

function accessFinding(workspace: string): Finding {
  // One folder in both roles is probed once. An empty workspace path drops out here, because it
  // does not exist.
  const folders = [...new Set([workspace, userDataPath()])].filter((folder) => existsSync(folder));
  if (folders.length === 0) return { code: "DIAG_ACCESS_NO_FOLDER" };
  const refused = folders
    .map((folder) => ({ folder, code: probe(folder) }))
    .filter(({ code }) => REFUSALS.includes(code));
  if (refused.length === 0) return { code: "DIAG_ACCESS_PASSED" };
  const problems = refused.map(
    ({ folder, code }) =>
      `${folder === workspace ? "工作区目录" : "应用数据目录"}不可读写（${code}）：${folder}`,
  );
  return {
    code: GUIDANCE[process.platform] ?? "DIAG_ACCESS_DENIED",
    params: { problems: problems.join("；"), folders: refused.map(({ folder }) => folder).join(", ") },
  };
}

/** The system's error code, or the empty text. */
function probe(folder: string): string {
  const file = path.join(folder, `.tovix-access-probe-${process.pid}-${Date.now()}`);
  try {
    accessSync(folder, constants.R_OK | constants.W_OK);
    // With "wx" the write fails rather than replace a file of the same name.
    writeFileSync(file, "probe", { flag: "wx" });
    // Inside the try, so a folder that refuses deletion is reported too.
    rmSync(file, { force: true });
    return "";
  } catch (error) {
    return errorCode(error);
  }
}
