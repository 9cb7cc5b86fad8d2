import { expect, it, onTestFinished, vi } from "vitest";
import { draftLibrary, evidenceOf, OWNER } from "../testing/drafts.ts";
import { ReceiptActionBroker } from "./action-broker.ts";
import { inferCharacterAuthoringIntent } from "./intent.ts";

it.each([
  "Design a character named Eve",
  "Please create a witty, sarcastic character who loves cats.",
  "Make sure you create a character card",
  "Build me a pirate character\nShe owns a parrot.",
  "Create a character with a rich persona",
  "设计一个角色",
  "帮我创建一个温柔的角色，人设是图书管理员",
  "生成一张角色卡",
  "新建一个人物叫小雪",
  "Hi! Could you build me a character to chat with?",
  "Make a character card for the hero of my novel",
  "能帮我创建一个角色吗？",
  "هل يمكنك أن تصمم لي شخصية قرصان؟",
  "أنشِئ شخصيةً تُدعى نور",
])("takes %j for a request to make a character", (text) => {
  expect(inferCharacterAuthoringIntent(text)).toEqual({ kind: "character" });
});

it.each([
  "Create a personal budget spreadsheet",
  "Make the password at least 12 characters long",
  "Make sure the password has a special character.",
  "Create a regex that matches any character",
  "Build a character-level language model",
  "Create a character design sheet",
  "Make the main character, Bob, braver",
  "Who designed this character?",
  "Build a character management system",
  "Create a character for chapter-3.md",
  "Create a persona",
  "Make a lorebook for my character.",
  "生成人物关系图",
  "设计一个登录页，区分不同角色。",
  "设计一份角色扮演游戏的说明文档",
  "Does hardship build character?",
  "Don't create a character, just answer",
  'Translate "create a character" into French',
  "Make Tom a sympathetic character who regrets it",
  "Make a timeline and describe one character.",
  "Create a class Character with name and hp",
  "Design a character for our app icon",
  "Create a character for my daughter's bedtime story",
  "设计一个人物，用在我的作文里",
  "创建一个角色，拥有只读权限",
  "为 Kubernetes 创建一个角色",
  "生成式AI在教育中的角色",
  "生成一张古风人物",
  "如何创建一个角色",
  "أنشئ ميزانية شخصية",
  "صمم بطاقة شخصية",
  "كيف أنشئ شخصية في اللعبة؟",
])("leaves %j an ordinary message", (text) => {
  expect(inferCharacterAuthoringIntent(text)).toBeNull();
});

it("gives a receipt only for a draft that the library proves, and the same one again for the same call", () => {
  const { library, save, completeTurn } = draftLibrary();
  const eve = save();
  const bob = save({ canonical: { name: "Bob" } });
  const { entity, revision } = library.repository.characters.create({
    ownerScope: OWNER,
    canonical: { name: "Own" },
  });
  const record = completeTurn("s", [
    evidenceOf(eve),
    evidenceOf({ ...eve, revisionNumber: 2 }, "other number"),
    evidenceOf({ ...eve, entityId: bob.entityId }, "other entity"),
    evidenceOf({ ...eve, entityId: entity.id, revisionId: revision.id }),
    { ...evidenceOf(eve, "other tool"), name: "write" },
    evidenceOf(bob),
  ]);
  expect(record.resultBlocks).toMatchObject([
    { type: "character_worlds_receipt", displayName: "Eve", revisionNumber: 1, provenance: "agent_draft" },
    { displayName: "Bob", summary: "Character draft created" },
  ]);
  expect(record.meta.characterWorldsReceiptRejected).toBe(4);
  expect(JSON.stringify(record)).not.toMatch(new RegExp(`${eve.entityId}|${eve.revisionId}`));
  expect(completeTurn("s", [evidenceOf(eve)]).resultBlocks).toEqual([record.resultBlocks[0]]);
});

it("keeps the answer when the receipts cannot be written", () => {
  const { stores, save, completeTurn } = draftLibrary();
  stores.db.exec("DROP TABLE character_worlds_receipts");
  expect(completeTurn("s", [evidenceOf(save())])).toMatchObject({
    resultBlocks: [],
    meta: { characterWorldsReceiptRejected: 1 },
  });
});

it("tells the tool broker the owner only while the feature is on", () => {
  const block = (readRollout: () => unknown) =>
    draftLibrary(readRollout).characterDrafts.assembleCharacterWorldsBrokerBlock();
  expect(block(() => ({ enabled: true }))).toEqual({ enabled: true, ownerScope: OWNER });
  expect(block(() => null)).toEqual({ enabled: false });
  expect(block(() => JSON.parse("unreadable"))).toEqual({ enabled: false });
});

it("takes a token once, for its own action only, for 15 minutes, and until 512 newer ones came", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const broker = new ReceiptActionBroker();
  const at = { ownerScope: OWNER, sessionId: "s" };
  const token = broker.issue(at, "r", "activate");
  expect([
    broker.consume(token, at, "r", "preview"),
    broker.consume(token, at, "other", "activate"),
    broker.consume(token, { ...at, sessionId: "other" }, "r", "activate"),
    broker.consume(token, { ...at, ownerScope: "bob" }, "r", "activate"),
    broker.consume(token, at, "r", "activate"),
    broker.consume(token, at, "r", "activate"),
  ]).toEqual([false, false, false, false, true, false]);

  const [oldest = "", next = ""] = Array.from({ length: 513 }, () => broker.issue(at, "r", "view"));
  const views = (view: string) => broker.consume(view, at, "r", "view");
  expect([views(oldest), views(next), views(next)]).toEqual([false, true, true]);
  vi.advanceTimersByTime(15 * 60_000);
  expect(views(next)).toBe(false);
});
