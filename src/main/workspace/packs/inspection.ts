/*
 * Previews a pack without importing it. The file is opened through withPack, and so under the same
 * size and manifest checks as an import, and the manifest's fields and the task section are mapped
 * to a plain result. Whatever is thrown on the way, also by the task reader, becomes a result with
 * recognized false and the message as its reason. Templates keep the order in which they were
 * read, since the import selects them by position.
 */
import type { PackInspection } from "../../../shared/channels/index.ts";
import { plainText, recordsOf, uniqueStrings } from "../../../shared/values/index.ts";
import { errorMessage } from "../../base/index.ts";
import { APP_KIND, CHARACTERS_ENTRY, shownName } from "./format.ts";
import type { TaskSection } from "./neighbours.ts";
import { withPack } from "./reader.ts";

/** What a file says of itself; its signature is not verified here. Writes nothing and never fails. */
export function inspectWorkspacePackage(given: string, tasks: TaskSection): Promise<PackInspection> {
  const filePath = given.trim();
  return withPack<PackInspection>(filePath, async ({ zip, manifest, sizeBytes }) => {
    const automations = await tasks.read(zip.get(tasks.entryName) ?? null);
    const appId = plainText(manifest.appId);
    const signaturePresent = plainText(manifest.signature) !== "";
    return {
      ok: true,
      recognized: true,
      filePath,
      sizeBytes,
      kind: manifest.kind,
      appId,
      name: shownName(manifest.name) || shownName(appId) || "Tovix Workspace",
      version: plainText(manifest.version),
      publisher: plainText(manifest.publisher),
      signaturePresent,
      requiredSkills: uniqueStrings(manifest.requiredSkills),
      requiredRuntimePacks: uniqueStrings(manifest.requiredRuntimePacks),
      workspaceSkills: recordsOf(manifest.workspaceSkills).flatMap((skill) => {
        // A record without an id is dropped, and one without a name to show goes by its id.
        const id = plainText(skill.id);
        return id ? { id, name: shownName(skill.name) || id, version: plainText(skill.version) } : [];
      }),
      hasCharacters: zip.has(CHARACTERS_ENTRY),
      automationCount: automations.automationTemplates.length,
      ...automations,
      riskWarnings: manifest.kind === APP_KIND && !signaturePresent ? ["UNSIGNED_LOCAL_APP"] : [],
    };
  }).catch((error: unknown) => ({
    ok: true,
    recognized: false,
    reason: errorMessage(error) || "NOT_A_WORKSPACE_PACK",
  }));
}
