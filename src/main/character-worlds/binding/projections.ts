/*
 * Derives display data from bindings: notices of a changed speaker, a character's name, and a hint
 * that a newer revision exists. The returned functions share the revision rows passed in and look
 * up heads by owner scope. They keep no state of their own, so each call reflects the rows as they
 * are then.
 */
import type {
  BindingUpdateHints,
  CharacterBinding,
  CharacterSwitchNotice,
} from "../../../shared/channels/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { RevisionRows } from "../../store/index.ts";
import type { BindingChangedEvent } from "./session-bindings.ts";

/** What the page shows of bindings. Names come from the rows' heads, so no card is unpacked for them. */
export function bindingProjections(characters: RevisionRows) {
  const headOf = (ownerScope: string, revisionId: string | null) =>
    revisionId ? characters.head(ownerScope, revisionId) : undefined;

  function sideOf(ownerScope: string, envelope: unknown) {
    // An envelope that lacks the character mode or a revision counts as native.
    const { mode, activeCharacterRevisionId } = fieldsOf(envelope);
    const revisionId = mode === "character" ? textOf(activeCharacterRevisionId) : "";
    if (!revisionId) return { mode: "native", identity: "native", name: "" } as const;
    const head = headOf(ownerScope, revisionId);
    // Without a head the revision id stands in for the character, so two different revisions
    // without heads count as two speakers.
    const identity = head?.entity_id ?? `revision:${revisionId}`;
    return { mode: "character", identity, name: head?.display_name ?? "" } as const;
  }

  return {
    /** One for each change of who speaks. Another revision of the same character is no such change. */
    projectBindingSwitchNotices: (ownerScope: string, events: readonly BindingChangedEvent[]) =>
      events.flatMap(
        ({ bindingVersion, previousBinding, nextBinding, createdAt }): CharacterSwitchNotice[] => {
          const { mode, identity, name } = sideOf(ownerScope, nextBinding);
          // If r1 and r2 both belong to entity e1, a move from r1 to r2 compares e1 with e1 and
          // gives no notice; a move from r1 to native gives one.
          if (bindingVersion < 1 || identity === sideOf(ownerScope, previousBinding).identity) return [];
          return [{ bindingVersion, mode, characterName: name, createdAt: textOf(createdAt) }];
        },
      ),

    resolveBindingCharacterName: (ownerScope: string, binding: CharacterBinding): string =>
      headOf(ownerScope, binding.characterRevisionId)?.display_name ?? "",

    resolveBindingUpdates(ownerScope: string, binding: CharacterBinding): BindingUpdateHints | null {
      const pinned = headOf(ownerScope, binding.characterRevisionId);
      const currentRevisionId =
        pinned && characters.entity(ownerScope, pinned.entity_id)?.current_revision_id;
      // Null covers both a pinned revision that is already current and one whose head or entity is
      // not found.
      return currentRevisionId && currentRevisionId !== pinned.id
        ? { character: { currentRevisionId } }
        : null;
    },
  };
}
