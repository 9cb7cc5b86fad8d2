/*
 * Previews, writes and restores the character part of a workspace pack. Each operation opens the
 * library anew, so it works with the owner of that moment and loads the pack code only when
 * needed. Preview and write add the ids of the project's sessions, while restore takes the owner
 * scope alone.
 */
import type { SessionManager } from "../sessions/index.ts";
import type { CharacterSection } from "../workspace/index.ts";
import type { CharacterChannelContext } from "./character-guards.ts";

type Context = Pick<CharacterChannelContext, "characterWorlds"> & {
  readonly sessions: Pick<SessionManager, "listForProject">;
};

/** The characters of workspace packs. Without the area or an owner, a pack is written and imported without them. */
export function characterPackSection({ characterWorlds, sessions }: Context): CharacterSection {
  const open = async () => {
    const area = await characterWorlds();
    if (!area) return null;
    const pack = await area.loadPack();
    const ownerScope = area.resolveOwnerScope();
    // A missing owner gives null just as a missing area does, so callers have one case to handle.
    return ownerScope ? { pack, repository: area.repository, ownerScope } : null;
  };
  const conversationsOf = (projectId: string, { ownerScope }: { ownerScope: string }) => ({
    ownerScope,
    sessionIds: sessions.listForProject(projectId).map(({ id }) => id),
  });
  return {
    async preview(projectId) {
      const library = await open();
      if (!library) return { enabled: false };
      return library.pack.previewCharacterWorlds(library.repository, conversationsOf(projectId, library));
    },
    async write(projectId) {
      const library = await open();
      if (!library) return "";
      const { pack, repository } = library;
      const section = pack.collectCharacterWorldsForExport(repository, conversationsOf(projectId, library));
      return pack.packCharacterWorldsSection(section);
    },
    async restore(entry) {
      const library = await open();
      if (!library) return { ok: false, error: "OWNER_SCOPE_UNAVAILABLE" };
      const { pack } = library;
      // The declared size is checked before the read, so an entry that is too large is turned away
      // without being loaded.
      pack.assertFitsPack(entry.declaredBytes);
      const section = pack.unpackCharacterWorldsSection((await entry.read()).toString("utf8"));
      return pack.importCharacterWorldsPack(library, section);
    },
  };
}
