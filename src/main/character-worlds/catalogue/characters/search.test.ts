/*
 * Runs the renderer's library filter over the real list of official characters, to see that
 * everyday words lead to the right role. The list is fetched in English, yet the queries come in
 * three languages: each item carries the search words of all of them. The catalogue, the
 * normalisation and the filter are thus tested together, and a change in any of them can fail
 * here.
 */
import { expect, test } from "vitest";
import { filterLibraryItems } from "../../../../renderer/characters/library/model/groups.ts";
import { normalizeLibraryItem } from "../../../../renderer/characters/library/model/items.ts";
import { listOfficialCharacters } from "./catalogue.ts";

/**
 * Built once for all tests. The summary calls its name `displayName`, so it is passed on as
 * `name`, and the id also as `officialId`.
 */
const items = listOfficialCharacters("en").map((character) =>
  normalizeLibraryItem({ ...character, officialId: character.id, name: character.displayName }),
);
/**
 * Returns the ids in the filter's order without their common prefix, so they compare directly with
 * the keys of WANTED. The default group is `featured`, although WANTED names 25 roles and the
 * catalogue features 12: a query has to reach beyond the group.
 */
const find = (query: string, groupId = "featured") =>
  filterLibraryItems(items, { query, groupId, tag: "", source: "" }).map(({ id }) =>
    id.replace("tovix-", ""),
  );

/** What people call the role, or what they want of it. */
const WANTED: Record<string, string> = {
  "contract-reviewer": "lawyer, attorneys, lease, 律师, 租房合同, محامي, المحامي, عقد إيجار",
  "full-stack-engineer":
    "developer, programmer, coding, make a website, 程序员, 写代码, 做网站, مبرمج, برمجة",
  "social-media-strategist": "marketing, influencer, 营销, 短视频, تسويق",
  "spreadsheet-operator": "Excel, excel formula, pivot, 表格, 公式, إكسل",
  "presentation-strategist": "PowerPoint, slides, PPT, 幻灯片, 做ppt, باوربوينت",
  "career-coach": "resume, CV, job interview, write my resume, 简历, 写简历, 找工作, سيرة ذاتية",
  tutor: "homework, maths, 作业, 数学题, واجبات, الرياضيات",
  accountant: "tax, taxes, invoices, 发票, 报税, ضرائب, فواتير",
  "translator-localizer": "translate, translating, translation, 翻译, 英语翻译, ترجمة, مترجمين",
  "travel-planner": "holiday, trips, travel, 旅游, 机票, سفر, السياحة",
  "healthcare-navigator": "doctor, hospitals, 医生, 看病, طبيب",
  "mental-health-support-navigator": "therapist, depression, 抑郁, 心理咨询, اكتئاب",
  "health-routine-coach": "lose weight, fitness, sleep, 减肥, 健身, رجيم",
  "restaurant-operations": "chef, recipes, 厨师, 菜谱, وصفة",
  "data-analyst": "analyst, dashboards, 分析师, 图表",
  "cybersecurity-analyst": "hacked, passwords, 黑客, هاكر",
  "ux-ui-designer": "designer, logo, 设计师, مصمم",
  "content-editor": "proofreading, grammar, novel, 润色, 小说",
  "business-writer": "email, e-mail, letters, 写邮件, رسالة",
  troubleshooter: "computer is slow, bug, 电脑坏了, إصلاح الحاسوب",
  companion: "friend, lonely, 聊天, 孤独, صديق",
  "machine-learning-engineer": "AI, artificial intelligence, 人工智能, الذكاء الاصطناعي",
  "real-estate-advisor": "buy a house, apartment, 买房, شقة",
  "event-producer": "wedding, birthday party, 婚礼, زفاف",
  "academic-researcher": "thesis, professors, 毕业论文, أطروحة",
};

// One test for each query, so a failure names the exact word. The split is at comma and space,
// which keeps phrases whole: the row of `tutor` gives six tests, while "make a website" stays one
// query.
test.each(
  Object.entries(WANTED).flatMap(([id, queries]) => queries.split(", ").map((query) => [query, id] as const)),
)("who looks for %s finds %s, and not half of the library", (query, id) => {
  const found = find(query);
  expect(found).toContain(id);
  // At most 15 hits, so that a role cannot be made findable by words that match nearly everything.
  // The ids found are shown on failure.
  expect(found.length, found.join()).toBeLessThan(16);
});

test("a word of many roles finds all of them, also beyond the featured ones", () => {
  // A lower bound, so that adding engineers to the catalogue does not break the test.
  expect(find("engineer").length).toBeGreaterThan(6);
  // Outside the featured group a query stays within the group that was asked for.
  expect(find("engineer", "healthcare")).toEqual([]);
  // A word that no role has gives an empty list, not the whole library.
  expect(find("qwertz")).toEqual([]);
});
