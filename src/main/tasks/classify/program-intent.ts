/*
 * Sorts one request by keywords and attached file extensions into a programming intent. The
 * operation, the named targets and a code file together settle whether the intent is active, and
 * from that follow its confidence and its route. Nothing is kept between calls.
 */
import type { ProgramTaskIntent } from "../../../shared/records/index.ts";
import REGISTRY from "./registry.json" with { type: "json" };
import { extensionOf, namesThatHold, type TaskRequest } from "./request.ts";
import { PROGRAM_WORDS as WORDS } from "./words/index.ts";

/**
 * Looked up with what `extensionOf` answers, so an entry needs its dot and lower case to match.
 */
const CODE_EXTENSIONS = new Set([...REGISTRY.fileExtensions, ".php", ".swift"]);
const TARGETS = ["program", "app", "website", "script", "api", "game", "codebase"] as const;
/** Of several operations that a request names, the first wins. */
const OPERATIONS = ["debug", "refactor", "optimize", "implement", "inspect"] as const;
const QUALITIES = ["production", "high_quality", "tested", "secure", "maintainable"] as const;

export function inferProgramTaskIntent({ text, files }: TaskRequest): ProgramTaskIntent {
  const isNamed = (name: keyof typeof WORDS) => WORDS[name].occursIn(text);
  const operation = OPERATIONS.find(isNamed) ?? "unknown";
  const targetKinds = TARGETS.filter(isNamed);
  const qualitySignals = QUALITIES.filter(isNamed);
  const hasTarget = targetKinds.length > 0;
  const hasCodeFile = files.some((file) => CODE_EXTENSIONS.has(extensionOf(file)));
  // An operation alone is not enough. With neither target nor code file the intent stays inactive
  // at "low"; a code file alone makes it "medium", and a named target "high".
  const active = operation !== "unknown" && (hasTarget || hasCodeFile);
  const isAnchored = hasCodeFile || isNamed("workspaceAnchor");
  return {
    schemaVersion: 1,
    active,
    domain: "programming",
    operation,
    sourceKinds: namesThatHold({ workspace: isAnchored, code_attachment: hasCodeFile }),
    targetKinds,
    outputMode: operation === "inspect" ? "answer" : "workspace_change",
    confidence: !active ? "low" : hasTarget ? "high" : "medium",
    routeTaskType: active ? "code_change" : "",
    qualitySignals,
    reasonCodes: namesThatHold({
      [`operation_${operation}`]: operation !== "unknown",
      program_target: hasTarget,
      code_attachment: hasCodeFile,
      workspace_anchored: isAnchored,
      quality_requirements: qualitySignals.length > 0,
    }),
  };
}
