/*
 * Runs trials against a real repository, to show that a trial of the latest revision follows edits
 * while a trial of an older one stays put.
 */
import { expect, it } from "vitest";
import { testConversation } from "../testing/conversation.ts";
import { CharacterPreviewStore } from "./index.ts";

it("takes from a trial what was changed during it, unless an earlier version was tried", () => {
  const { repository, at, create, revise, snapshot } = testConversation();
  const previews = new CharacterPreviewStore(repository);
  // The first replacement raises the preview version from 0 to 1, and nothing is bound yet.
  const [first, versions] = [create("Ada"), { expectedPreviewVersion: 1, expectedBindingVersion: 0 }];
  previews.replaceCharacter(at, 0, first);
  const warmer = revise(first, { name: "Ada", personality: "Warm" });
  expect(snapshot()?.characterRevisionId).toBe(warmer);
  previews.activate(at, { revisionId: first, ...versions });
  expect(repository.bindings.getBinding(at).characterRevisionId).toBe(warmer);

  // Activation raised the version to 2. The first revision is no longer the latest, so the next
  // edit must not move the trial.
  previews.replaceCharacter(at, 2, first);
  revise(warmer, { name: "Ada", personality: "Cold" });
  expect(snapshot()?.characterRevisionId).toBe(first);
});
