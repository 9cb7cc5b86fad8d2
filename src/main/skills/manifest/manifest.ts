import path from "node:path";
import { z } from "zod";
import { readJsonFile } from "../../base/index.ts";
import { MANIFEST_FILE } from "./places.ts";

/** Strangers and models write manifests: a field of the wrong type reads as absent, and the rest still counts. */
export const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);

const text = lenient(z.string());
const byName = <Schema extends z.ZodType>(schema: Schema) => lenient(z.record(z.string(), lenient(schema)));

const guideSchema = z.object({ title: text, priority: lenient(z.number()), body: text });

const manifestSchema = z.looseObject({
  schemaVersion: z.literal(1),
  id: z.string().min(1),
  name: text,
  name_i18n: byName(z.string()),
  version: lenient(z.union([z.string(), z.number()]).transform(String)),
  description: text,
  description_i18n: byName(z.string()),
  category: text,
  categoryLabel: text,
  categoryLabel_i18n: byName(z.string()),
  publisher: text,
  origin: text,
  workspaceOnly: lenient(z.boolean()),
  capability: lenient(z.record(z.string(), z.unknown())),
  /** Shown to the user, not enforced. */
  permissions: lenient(
    z.object({
      network: lenient(z.boolean()),
      filesystem: text,
      subprocess: lenient(z.union([z.boolean(), z.string()])),
    }),
  ),
  requiredRuntimePacks: lenient(z.array(z.unknown())),
  /** From a token to a path inside the skill's folder. */
  placeholders: byName(z.string()),
  guideMd: lenient(guideSchema),
  guideMd_i18n: byName(guideSchema),
  /** The earlier name of `guideMd`. */
  claudeMd: lenient(guideSchema),
});

/** What a skill adds to the agent's guide. A lower `priority` comes first. */
export type SkillGuide = z.infer<typeof guideSchema>;

/** A `skill.manifest.json`. The fields that are not named here are kept as they came. */
export type SkillManifest = z.infer<typeof manifestSchema>;

/** Null unless it has `schemaVersion` 1 and an id. */
export function manifestOf(content: unknown): SkillManifest | null {
  return manifestSchema.safeParse(content).data ?? null;
}

/** Null also for a file that is missing or cannot be read: such a folder holds no skill. */
export function loadManifestFromDir(folder: string): SkillManifest | null {
  const read = readJsonFile(path.join(folder, MANIFEST_FILE));
  return read.state === "ok" ? manifestOf(read.value) : null;
}
