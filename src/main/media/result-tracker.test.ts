/*
 * Runs the tracker's `sweep` over a real folder with one record, while a mutable `world` object
 * plays the conversations, their messages and the posting. Time is passed in, so no test waits.
 * What counts is which posts were made and whether the record file is still there.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { generatedMediaBlock } from "../../shared/generated-media/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { setLocale } from "../preferences/index.ts";
import { createMediaResultTracker, GRACE_MS } from "./result-tracker.ts";

const PICTURE = "C:\\R&D\\generated-assets\\image-1.png";
const content = generatedMediaBlock("image", "", [{ path: PICTURE, bytes: 1 }]);
const createdAt = Date.UTC(2026, 0, 1);
/**
 * The first moment at which the grace period is over.
 */
const LATER = createdAt + GRACE_MS;

/** A workspace with the conversations "asker", "active" and "last", and one record. */
function workspaceWith(record: object | string) {
  dataFolderForTest();
  setLocale("en");
  const root = folderForTest();
  const folder = path.join(root, "generated-assets", ".tovix-results");
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    path.join(folder, "a.json"),
    typeof record === "string" ? record : JSON.stringify({ content, createdAt, ...record }),
  );
  const world = {
    visible: ["asker", "active", "last"],
    active: "active",
    busy: [] as string[],
    askerMessages: [] as unknown[],
    postWorks: true,
    posts: [] as string[],
  };
  const { sweep } = createMediaResultTracker({
    // The first workspace has no folder on disk, and the sweep must go on to the second.
    workspaces: () => [
      { id: "gone", path: path.join(root, "gone") },
      { id: "w", path: root },
    ],
    conversationsOf: () => world.visible.map((id) => ({ id, updatedAt: new Date(LATER).toISOString() })),
    activeConversation: () => world.active,
    ownerOfEngineSession: (id) => (id === "ses_1" ? "asker" : undefined),
    busyConversations: () => world.busy,
    recentMessages: (id, count) => (id === "asker" ? world.askerMessages.slice(-count) : []),
    async post(id, _label, answer) {
      world.posts.push(`${id}: ${answer}`);
      return { ok: world.postWorks };
    },
  });
  return { world, sweep, isKept: () => readdirSync(folder).length > 0 };
}

// The rows go through the choice of target: the asker, else the active conversation, else the last
// one when the active one is not in this workspace. JSON drops the undefined `createdAt`, which
// then counts as 0 and thus as old. In the row with twelve empty messages the media stand
// thirteenth from the end, just out of sight, so they are posted again.
test.each<[object | string, object, string[]]>([
  [{ engineSessionId: "ses_1" }, {}, [`asker: 🖼️ Image generated\n${content}`]],
  [{ type: "video", createdAt: undefined }, {}, [`active: 🎬 Video generated\n${content}`]],
  [{}, { active: "of another workspace" }, [expect.stringMatching(/^last/)]],
  [{}, { askerMessages: [{ content: `Saved to: ${PICTURE}` }] }, []],
  [{}, { askerMessages: [{ record: { tools: [{ result: content }] } }] }, []],
  [{}, { askerMessages: [{ content }, ...Array(12).fill({})] }, [expect.any(String)]],
  ["{ broken", {}, []],
])("media are posted once, and only when no conversation shows them: %#", async (record, state, posts) => {
  const { world, sweep, isKept } = workspaceWith(record);
  Object.assign(world, state);
  await sweep(LATER);
  // A record left behind by the first sweep would show here as a second post.
  await sweep(LATER);
  expect([world.posts, isKept()]).toEqual([posts, false]);
});

test("a record waits while it is young, any conversation is busy, none is visible, or its post fails", async () => {
  const { world, sweep, isKept } = workspaceWith({});
  // One millisecond short of the grace period.
  await sweep(LATER - 1);
  // Media that are already shown do not settle the record either while a conversation is busy,
  // since its deletion would fall into a turn.
  const shown = { busy: ["last"], askerMessages: [{ content }] };
  for (const state of [{ busy: ["last"] }, shown, { busy: [], askerMessages: [], visible: [] }]) {
    Object.assign(world, state);
    await sweep(LATER);
  }
  expect([world.posts, isKept()]).toEqual([[], true]);

  Object.assign(world, { visible: ["last"], postWorks: false });
  // Five failed posts use up the tries but leave the record; the sixth sweep deletes it without
  // posting.
  for (let round = 0; round < 5; round++) await sweep(LATER);
  expect(isKept()).toBe(true);
  await sweep(LATER);
  expect([world.posts.length, isKept()]).toEqual([5, false]);
});
