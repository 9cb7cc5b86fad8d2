import { existsSync } from "node:fs";
import path from "node:path";
import { isInsideFolder } from "../../base/index.ts";
import type { TaskIntelligenceRegistry } from "../classify/index.ts";

export interface WorkspaceDetection {
  readonly type: string;
  readonly signals: readonly string[];
}

/** The first row whose signals all matched names the workspace. */
const WORKSPACE_TYPES: readonly (readonly [type: string, ...signals: string[]])[] = [
  ["desktop-fullstack", "electron", "server", "web"],
  ["desktop-app", "electron"],
  ["web-fullstack", "server", "web"],
  ...["server", "web", "java", "python", "node"].map((signal) => [signal, signal] as const),
];

export const bareWorkspace = (type: string): WorkspaceDetection => ({ type, signals: [] });

function workspaceTypeFromSignals(signals: readonly string[]): string {
  const known = WORKSPACE_TYPES.find(([, ...needed]) => needed.every((signal) => signals.includes(signal)));
  return known?.[0] ?? (signals.length === 1 ? signals[0] : undefined) ?? "generic";
}

/** What kind of project a folder holds, by the files and folders at known places in it. */
export function detectWorkspaceProfile(
  projectPath: string,
  registry: TaskIntelligenceRegistry,
): WorkspaceDetection {
  if (!projectPath) return bareWorkspace("unknown");
  const exists = (marker: string) => {
    const file = path.resolve(projectPath, marker);
    // Markers can come from the service, which must not learn what lies outside the project.
    return isInsideFolder(projectPath, file) && existsSync(file);
  };
  const matches = [...registry.workspaceSignals, ...registry.workspaceProfiles].filter(({ markerFiles }) =>
    markerFiles.some(exists),
  );
  const signals = matches.map(({ id }) => id);
  return { type: workspaceTypeFromSignals(signals), signals };
}
