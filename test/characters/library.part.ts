/*
 * Takes a character card through import and export by way of the page's client, with file dialogs
 * that are answered from a script. A card with too many pixels is previewed first, and must be
 * refused with its own code. The good card is then previewed, committed, listed and exported, and
 * the written file is compared with the bytes that came in.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { cardJson, cardPng, communityEntry } from "../../src/main/character-worlds/testing/cards.ts";
import { script } from "../page/desk.ts";
import { app, folders } from "../page/one-desk.ts";

test("a PNG card comes in and goes out as the same bytes, and a hostile one gets its code", async () => {
  const { page } = app;
  const card = cardPng({
    card: cardJson({ book: { entries: [communityEntry(1, ["lamp"], "It never goes out.")] } }),
  });
  // Outside the home folder, as on a second drive.
  const picked = path.join(folders.root, "ann.png");
  const hostile = path.join(folders.home, "hostile.png");
  const exported = path.join(folders.documents, "Ann.png");
  writeFileSync(picked, card);
  writeFileSync(hostile, cardPng({ damage: "tooManyPixels" }));
  script(folders, { dialogs: { open: [[picked]], save: [exported] } });

  // The local service switches the feature on just after the window has opened.
  await expect
    .poll(() =>
      page.evaluate(
        (sourcePath) => globalThis.assistantClient.characterWorlds.previewCharacterImport({ sourcePath }),
        hostile,
      ),
    )
    .toEqual({ ok: false, error: "PNG_PIXEL_LIMIT_EXCEEDED" });

  const answers = await page.evaluate(async () => {
    const library = globalThis.assistantClient.characterWorlds;
    // Without a path the preview asks for a file, and the scripted open dialog answers with the
    // picked card.
    const preview = await library.previewCharacterImport();
    if (!preview.ok) return { preview };
    await library.commitCharacterImport({ previewToken: preview.previewToken });
    const list = await library.listCharacters();
    // An empty list gives an empty id here, and the comparison of the answers then fails with the
    // list in view.
    const revisionId = (list.ok && list.characters[0]?.currentRevisionId) || "";
    return { list, books: await library.listWorldBooks(), saved: await library.exportCharacter(revisionId) };
  });
  expect(answers).toMatchObject({
    list: { characters: [{ displayName: "Ann" }] },
    books: { worldBooks: [{ entryCount: 1 }] },
    saved: { ok: true, mode: "original", fileName: "Ann.png", lossReport: { lossy: false } },
  });
  // The whole file is compared, so a card that was merely encoded again with the same content
  // would not pass.
  expect(readFileSync(exported)).toEqual(card);
});
