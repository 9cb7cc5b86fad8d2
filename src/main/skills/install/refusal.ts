import type { Refusal } from "../../../shared/channels/index.ts";
import { errorMessage, storageFailureOf } from "../../base/index.ts";

/** What is wrong with a package, with the code of the sentence that the page has for it. */
const FAULTS = {
  "A newer version of the application is required": "SKILL_NEEDS_NEWER_APP",
  "Archive path is unsafe": "SKILL_ARCHIVE_UNSAFE",
  "Skill package exceeds size limit": "SKILL_TOO_LARGE",
  "Invalid archive structure (SKILL.md or skill.manifest.json not found)": "SKILL_INCOMPLETE",
  "SKILL.md not found": "SKILL_INCOMPLETE",
  "SKILL.md and skill.manifest.json are required": "SKILL_INCOMPLETE",
  "Invalid archive": "SKILL_INCOMPLETE",
  "Invalid skill source": "SKILL_MANIFEST_WRONG",
  "Invalid skill manifest": "SKILL_MANIFEST_WRONG",
  "Invalid skill id": "SKILL_MANIFEST_WRONG",
  "Skill ID does not match the directory": "SKILL_MANIFEST_WRONG",
  "Manifest version does not match registry": "SKILL_MANIFEST_WRONG",
  "Only node runtime is supported": "SKILL_RUNTIME_UNSUPPORTED",
  "node_modules is not allowed in skill packages": "SKILL_RUNTIME_UNSUPPORTED",
  "Skill could not be restored": "SKILL_ID_TAKEN",
} as const;

/** Ends an install from any depth. `answering` turns it into the answer. */
export class SkillRefused extends Error {
  readonly refusal: Refusal;

  constructor(refusal: Omit<Refusal, "ok">) {
    super(refusal.detail ?? refusal.error);
    this.refusal = { ok: false, ...refusal };
  }
}

export const invalidPackage = (detail: keyof typeof FAULTS): SkillRefused =>
  new SkillRefused({ error: "INVALID_MANIFEST", detail, params: { cause: FAULTS[detail] } });

/** `otherwise` is the code of a failure that is neither a refusal nor the disk's. */
export async function answering<Done extends object>(
  otherwise: string,
  work: () => Promise<Done>,
): Promise<({ ok: true } & Done) | Refusal> {
  try {
    return { ok: true, ...(await work()) };
  } catch (error) {
    if (error instanceof SkillRefused) return error.refusal;
    const detail = errorMessage(error);
    return { ok: false, error: storageFailureOf(error) ?? otherwise, detail, params: { detail } };
  }
}
