/*
 * Turns one case into a Markdown card with Chinese headings. renderCaseMarkdown gathers the lines
 * of each section and joins them, while the functions below it word the basic facts, the lab
 * series and the history. The fields arrive as text, empty when absent, and the templates rely on
 * that to leave gaps out. Labs go through annotateLabs before they are grouped, so that spellings
 * of one lab meet under one name.
 */
import type { EmrCase } from "./emr-case.ts";
import { type AnnotatedLab, annotateLabs, type LabFlag } from "./labs.ts";
import { inOrderOfDates } from "./readings.ts";

const SAFETY_FOOTER = "以上为结构化辅助参考，非诊断结论。请执业医师核对原始病案后裁定。";
const ARROWS: Record<LabFlag, string> = { low: "↓", high: "↑", unknown: "?", normal: "" };

/**
 * Empty parts are dropped, so a missing value leaves no stray separator behind.
 */
const joined = (separator: string, ...parts: string[]) => parts.filter(Boolean).join(separator);
/**
 * Without lines, the heading and the blank line before it are left out too.
 */
const section = (title: string, lines: readonly string[]) =>
  lines.length ? ["", `## ${title}`, ...lines] : [];

export function renderCaseMarkdown(emr: EmrCase): string {
  const { caseId, patientKey, problems, imaging, specialty } = emr;
  const identifiers = joined(" · ", caseId && `病例 ${caseId}`, patientKey && `患者 ${patientKey}`);
  // An empty `icd` makes the `&&` yield an empty string, so no bare brackets are printed.
  const diagnoses = problems.map(
    ({ name, icd, rank }, index) =>
      `${index + 1}. ${name}${icd && ` (${icd})`}${rank === "primary" ? " 【主要】" : ""}`,
  );
  const studies = imaging.map(({ modality, finding }) => `- ${modality && `${modality}：`}${finding}`);
  const findings = specialty.findings.map((finding) => `- ${finding}`);
  return [
    "# 病历卡（已脱敏）",
    ...(identifiers ? [`> ${identifiers}`] : []),
    ...section("基本信息", [basicFacts(emr)]),
    ...section("问题列表（诊断）", diagnoses),
    ...section("化验时间序列", labSeries(emr)),
    ...section("影像", studies),
    ...section("专科情况", findings),
    ...section("既往与用药", historyLines(emr)),
    ...["", "---", SAFETY_FOOTER],
  ].join("\n");
}

function basicFacts({ demographics: { age, sex }, encounter }: EmrCase): string {
  const { department, admittedAt, dischargedAt, lengthOfStayDays: days } = encounter;
  // With one date known a dash stands for the other, as in （2024-03-01 → —）; with neither, the
  // brackets go too.
  const dates = (admittedAt || dischargedAt) && `（${admittedAt || "—"} → ${dischargedAt || "—"}）`;
  return joined(" · ", joined(" ", age && `${age}岁`, sex), department, `${days && `住院${days}天`}${dates}`);
}

function labSeries(emr: EmrCase): string[] {
  const labs = annotateLabs(emr);
  // WBC and 白细胞 already share a canonical name here. The Set keeps the order of first appearance.
  const names = [...new Set(labs.map(({ name }) => name))];
  return names.map((name) => seriesLine(inOrderOfDates(labs.filter((lab) => lab.name === name))));
}

/** The heading has the first entry's unit, so an entry in another one names its own. */
function seriesLine(series: readonly AnnotatedLab[]): string {
  // After sorting, the first entry is an undated one if there is any, otherwise the earliest.
  const { name, unit, refLow, refHigh } = { ...series[0] };
  const reference = refLow ? `参考 ${refLow}–${refHigh}` : "无参考范围";
  const points = series.map(
    (lab) =>
      `${lab.date || "—"} ${joined(" ", lab.value, lab.unit === unit ? "" : lab.unit)}${ARROWS[lab.flag]}`,
  );
  return `- **${name}**（${unit}，${reference}）：${points.join(" → ")}`;
}

function historyLines({ history: { past, medications, allergies } }: EmrCase): string[] {
  return Object.entries({ 既往: past, 用药: medications, 过敏: allergies })
    .filter(([, items]) => items.length)
    .map(([title, items]) => `- ${title}：${items.join("；")}`);
}
