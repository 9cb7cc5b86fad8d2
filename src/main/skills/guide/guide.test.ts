import { cpSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { agentGuidePath, PROJECT_ROOT } from "../../config/index.ts";
import { setLocale } from "../../preferences/index.ts";
import { type InstalledSkill, InstalledSkills } from "../installed/index.ts";
import { installedSkillDir, installedSkillsDir } from "../manifest/index.ts";
import { createAgentGuides, type GuideNeighbours } from "./agent-guides.ts";
import { AGENT_GUIDE_MAX_BYTES, buildAgentGuideContent } from "./content.ts";
import { mergeManagedAgentGuide } from "./managed-block.ts";
import { readProviderContext } from "./providers.ts";
import { shortIndexDesc } from "./skill-index.ts";

const none = { provider: "", source: "" };
const neighbours: GuideNeighbours = {
  listMediaProvidersPublic: () => ({
    providers: [{ id: "pics", label: "Pictures", fields: [], modalities: ["image"] }],
    serviceProvidersByModality: { image: [], video: ["clips"], speech: [] },
  }),
  getEffectiveMediaProviderChoices: () => ({
    image: { provider: "pics", source: "own" },
    video: none,
    speech: none,
  }),
  getMediaProviderContracts: () => ({ contracts: { image: { pics: { params: { seed: { default: 0 } } } } } }),
  listSearchSettingsPublic() {
    throw new Error("unreadable");
  },
  buildLearnedSections: () => "\nLEARNED\n",
  hasBundledRuntime: () => false,
};
const session = { projectId: "p" };
let folder: string;

beforeEach(() => {
  folder = dataFolderForTest();
  setLocale("en");
  cpSync(path.join(PROJECT_ROOT, "resources", "skills"), installedSkillsDir(), { recursive: true });
});

function contentWith(id: string, count: number, manifest: Partial<InstalledSkill["manifest"]>): string {
  const skills = Array.from({ length: count }, (_, index) => {
    const own = index ? `${id}-${index}` : id;
    return { id: own, skillDir: folder, manifest: { schemaVersion: 1 as const, id: own, ...manifest } };
  });
  const providers = readProviderContext(neighbours);
  return buildAgentGuideContent(skills, {
    locale: "zh-CN",
    providers,
    hasBundledRuntime: true,
  });
}

test("a conversation's guide holds the rules, lists its skills, and is written again only after a change", () => {
  const installed = new InstalledSkills();
  const guides = createAgentGuides(installed, neighbours);
  const write = (selection = {}) =>
    path.join(guides.writeSessionAgentGuide("s", { ...session, ...selection }, ""), "AGENT.md");
  const guide = readFileSync(write(), "utf8");
  expect(guide).toContain("## Workbench Rules\n\n- The working folder");
  expect(guide).toContain(`（Guide: ${path.join(installedSkillDir("tovix-diagrams"), "SKILL.md")}）`);
  expect(guide).toContain(
    "- Image generation: `pics` (Pictures) — BYOK\n  - request contract: seed: optional; default `0`",
  );
  expect(guide).toContain("- Video generation: not configured; available: `clips`");
  expect(guide).not.toMatch(/Dependencies and Capability/);
  expect(guide).toContain("Generate image with the current selected provider pics (Pictures)");
  expect(guide).toMatch(/\nLEARNED\n$/);

  const { ino } = statSync(write());
  expect(statSync(write()).ino).toBe(ino);
  expect(readFileSync(write({ enabledSkillIds: [] }), "utf8")).not.toContain("**tovix-diagrams");

  write();
  const manifest = { schemaVersion: 1, id: "tovix-image-generation", entry: "make.js" };
  writeFileSync(path.join(installedSkillDir(manifest.id), "skill.manifest.json"), JSON.stringify(manifest));
  installed.reread();
  expect(readFileSync(write(), "utf8")).toContain(
    "Generate image with the current selected provider pics (Pictures)",
  );
  setLocale("ar");
  expect(readFileSync(write(), "utf8")).toContain("## قواعد العمل في Tovix");
});

test("a conversation whose guide cannot be written has the global one", () => {
  writeFileSync(path.join(folder, "session-guides"), "");
  const guides = createAgentGuides(new InstalledSkills(), neighbours);
  expect(guides.writeSessionAgentGuide("s", session, "")).toBe(path.dirname(agentGuidePath()));
});

test.each([
  ["index entries give way", "many", 400, { description: "说明".repeat(200) }, /\(\d+ omitted\)\n$/],
  [
    "an overlong rule is cut",
    "websearch",
    1,
    { guideMd: { title: "T", body: "😀".repeat(20_000) } },
    /😀\n\n- .+\n$/,
  ],
])("to keep the guide within its budget, %s", (_, id, count, manifest, end) => {
  const guide = contentWith(id, count, manifest);
  expect(Buffer.byteLength(guide)).toBeLessThanOrEqual(AGENT_GUIDE_MAX_BYTES);
  expect(guide).toMatch(end);
});

test("a skill's texts stay on its line, and an outside office skill gets its correction", () => {
  const guide = contentWith("anthropics-pdf", 1, { name: "A\n## B", description: "C\n\n## D" });
  expect(guide).toContain("## Tool Protocol Overrides\n\n- anthropics-pdf：");
  expect(guide).toContain("- **anthropics-pdf（A ## B）** — C ## D");
  expect(shortIndexDesc("word ".repeat(60))).toBe(`${"word ".repeat(36).trim()}…`);
  expect(shortIndexDesc("字".repeat(300))).toBe(`${"字".repeat(180)}…`);
});

const [BEGIN, END] = ["BEGIN", "END"].map((word) => `<!-- TOVIX_AGENT_GUIDE:${word} -->`);
const BLOCK = `${BEGIN}\nnew\n${END}\n`;

test.each([
  [" \n", BLOCK],
  ["new\n", BLOCK],
  [`notes\n${BEGIN}\nold\n${END}\n\n\ntail`, `notes\n${BLOCK}tail`],
  [`${END}\nmine\n${BEGIN}`, `${BLOCK}\n## Preserved User Guide Content\n\n${END}\nmine\n${BEGIN}\n`],
])("the user's text in the global guide stays: %j", (existing, merged) => {
  expect(mergeManagedAgentGuide(existing, "new\n")).toBe(merged);
  const again = (text: string) => mergeManagedAgentGuide(text, "new");
  expect(again(mergeManagedAgentGuide(merged, `a ${END} b`))).toBe(again(merged));
});

test("a global guide that cannot be read is not replaced", () => {
  mkdirSync(agentGuidePath());
  createAgentGuides(new InstalledSkills(), neighbours).mergeAgentGuide();
  expect(statSync(agentGuidePath()).isDirectory()).toBe(true);
});

test("the audit names the skills that a request called for and whose guides were not read", () => {
  const audit = createAgentGuides(new InstalledSkills(), neighbours).buildSkillUsageAudit({
    userText: "Use tovix-vision, then draw flowcharts and timelines",
    session,
    tools: [
      { id: "1", name: "Read", input: { filePath: ".\\tovix-diagrams\\SKILL.md" } },
      { id: "2", name: "grep", input: { path: "tovix-vision/SKILL.md" } },
    ],
  });
  expect(audit).toMatchObject({
    candidates: [
      { id: "tovix-vision", matched: "explicit" },
      { id: "tovix-diagrams", score: 2 },
    ],
    usedSkillIds: ["tovix-diagrams"],
    missingGuideReads: ["tovix-vision"],
    ok: false,
  });
});
