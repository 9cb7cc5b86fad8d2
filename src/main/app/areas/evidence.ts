import path from "node:path";
import { agentSettingsFile, PROJECT_ROOT } from "../../config/index.ts";
import {
  createEvidenceServices,
  type EvidenceServices,
  ensureVerificationHooks,
} from "../../evidence/index.ts";
import { askModel, directConnectionOf } from "../../models/index.ts";
import { runtimeLocations } from "../../runtime-packs/index.ts";
import type { Application } from "../application.ts";
import type { ModelsArea } from "./models.ts";

export interface EvidenceArea {
  readonly evidence: EvidenceServices;
}

export function wireEvidence({ lifeCycle, models }: Application & ModelsArea): EvidenceArea {
  const evidence = createEvidenceServices({
    gateway: {
      addressOf: (sessionId) => directConnectionOf(models.environmentOf(sessionId)).baseUrl,
      ask: (sessionId, question) => askModel(models.environmentOf(sessionId), question),
    },
    canRenderOfficeFiles: () => "TOVIX_LIBREOFFICE_PROGRAM" in runtimeLocations.getRuntimeEnvExtras(),
  });
  lifeCycle.when("windowOpen", "edit check hook", () => {
    ensureVerificationHooks({
      settingsPath: agentSettingsFile(),
      nodePath: process.execPath,
      scriptPath: path.join(PROJECT_ROOT, "dist", "hooks", "verify-edit.js"),
    });
  });
  return { evidence };
}
