/*
 * Checks the clinical rules on small hand-made records: lab flags, red flags, extraction issues,
 * the comparison of two extractions, and the printed card. Each record goes through readCase
 * first, so numbers, loose texts and missing fields are tested in the form that the rules receive.
 * Expected messages are compared in full and in order, so a change of wording, threshold or
 * sequence shows up here.
 */
import { expect, test } from "vitest";
import { detectRedFlags } from "./advice/red-flags.ts";
import { verifyExtraction } from "./extraction/verify-extraction.ts";
import { renderCaseMarkdown } from "./record/case-card.ts";
import { readCase } from "./record/emr-case.ts";
import { annotateLabs } from "./record/labs.ts";

/**
 * By default an undated count in 10^9/L, so that a row spells out only what matters to it.
 */
const lab = (name: string, value: unknown, date = "", unit = "10^9/L") => ({ name, value, date, unit });

// The first number counts: "3.5 (3.5-9.5)" reads as 3.5, and a value equal to a bound is still
// normal. The comma in "1,200↑" is dropped, giving 1200. Hb 120 is normal for 女 but low for M,
// because men have their own bounds. The potassium row brings its own range and still stays
// unknown, since flags come from the reference table alone.
test.each([
  [lab(" WBC ", 2.1), "", "low"],
  [lab("白细胞", "3.5 (3.5-9.5)"), "", "normal"],
  [lab("血小板", "1,200↑"), "", "high"],
  [lab("血小板", 100, "", "10^3/µL"), "", "low"],
  [lab("Hb", 120, "", "g/L"), "女", "normal"],
  [lab("Hb", 120, "", "g/L"), "M", "low"],
  [lab("Hb", 12, "", "g/dL"), "", "unknown"],
  [lab("中性粒细胞", "65%", "", ""), "", "unknown"],
  [lab("白细胞", "阴性"), "", "unknown"],
  [{ ...lab("钾", 3.1), refLow: 3.5, refHigh: 5.3 }, "", "unknown"],
])("the flag of %j for sex %j is %s", (entry, sex, flag) => {
  expect(annotateLabs(readCase({ labs: [entry], demographics: { sex } }))[0]?.flag).toBe(flag);
});

// The latest dated value decides: 200 of 2024-12-01 outranks 9 of 2024-3-5, though plain text
// order would put them the other way round. An undated 9 still raises its flag beside a dated 200.
// Of the three neut entries only 0.3 can be judged, as 20 is a percentage and "未测" holds no
// number. Thresholds are strict: neutrophils at 0.5 fall under <1 and not <0.5, and leukocytes at
// 2 raise nothing.
test.each<[object, string[]]>([
  [{ labs: [lab("PLT", "15×10^9/L", "", "")] }, ["重度血小板减少 血小板 15×10^9/L（最近，<20）"]],
  ...["血小板(PLT)", "★血小板计数（PLT）", "PLT 血小板", "PLT血小板"].map((name): [object, string[]] => [
    { labs: [lab(name, 15)] },
    ["重度血小板减少 血小板 15 10^9/L（最近，<20）"],
  ]),
  [{ labs: [lab("血清钾(K+)", 2, "", "mmol/L")] }, ["严重低钾血症 钾 2 mmol/L（最近，<2.5）"]],
  [
    { labs: [lab("中性粒细胞", 0.5), lab("白细胞", 2)] },
    ["重度中性粒细胞减少 中性粒细胞 0.5 10^9/L（最近，<1）"],
  ],
  [{ labs: [lab("血小板", 200, "2024-12-01"), lab("血小板", 9, "2024-3-5")] }, []],
  [
    { labs: [lab("血小板", 9), lab("血小板", 200, "2024-12-01")] },
    ["重度血小板减少 血小板 9 10^9/L（最近，<20）"],
  ],
  [
    {
      labs: [
        lab("neut", 0.3, "2024-03-05"),
        lab("neut", 20, "2024-03-05", "%"),
        lab("neut", "未测", "2024-03-06"),
      ],
    },
    ["粒细胞缺乏 中性粒细胞 0.3 10^9/L（2024-03-05，<0.5）"],
  ],
  [
    {
      vitals: { bpDia: 115 },
      problems: [{ name: "狼疮危象伴肺出血" }],
      labs: [lab("白细胞", 1), lab("钾", 2.4, "", "mmol/L")],
    },
    [
      "严重低钾血症 钾 2.4 mmol/L（最近，<2.5）",
      "重度白细胞减少 白细胞 1 10^9/L（最近，<2）",
      "血压显著升高 血压 ?/115mmHg（≥180/110）",
      "危重状态 诊断：狼疮危象伴肺出血",
      "出血 诊断：狼疮危象伴肺出血",
    ],
  ],
])("the red flags of %j", (record, flags) => {
  expect(detectRedFlags(readCase({ ...record })).map(({ label, basis }) => `${label} ${basis}`)).toEqual(
    flags,
  );
});

// 2024-02-30 does not parse because the calendar lacks that day. From 1 to 11 March is 10 days, so
// a stay of 12 is questioned. "血小板（复查）" draws a warning because 复查 is a word the table does not
// know, whereas the entries in % and fL are taken for other labs and pass silently.
test.each<[object, string[]]>([
  [{ encounter: { admittedAt: "2024-03-10", dischargedAt: "2024-03-01" } }, ["error 入院日期晚于出院日期"]],
  [{ encounter: { admittedAt: "2024-02-30" } }, ["warn 入院日期无法解析"]],
  [
    { encounter: { admittedAt: "2024-03-01", dischargedAt: "2024-03-11", lengthOfStayDays: 12 } },
    ["warn 住院天数(12)与日期跨度(10)不一致"],
  ],
  [{ demographics: { age: "45岁", sex: "M" }, problems: [{ name: "贫血", icd: "D70.x04" }] }, []],
  [
    { demographics: { age: 130, sex: "男性" }, problems: [{ icd: "M321" }] },
    ["warn 年龄超出合理范围", "warn 性别取值异常", "warn ICD 编码格式可疑：M321"],
  ],
  [
    { labs: [lab("血小板", 4000), lab("ANA", "阴性", "", "")] },
    ["error 血小板 4000 超出生理范围(疑似识别错误)", "error 化验值非数值：ANA = 阴性"],
  ],
  [
    {
      labs: [
        lab("血小板（复查）", 15),
        lab("中性粒细胞(NEUT%)", 60, "", "%"),
        lab("平均血小板体积", 9, "", "fL"),
        lab("血小板(PLT)", 200),
      ],
    },
    ["warn 血小板（复查） 可能是血小板，但名称未能识别，未判读，请人工核对"],
  ],
  [
    { labs: [lab("血小板", 15000, "", "/µL")] },
    ["warn 血小板 15000 /µL 的单位与参考表不同，未判读，请人工核对"],
  ],
  [
    { problems: [{ name: "白细胞减少症" }], labs: [lab("WBC", 5)] },
    ["warn 诊断「白细胞减少症」与化验不一致：白细胞 当前为 normal，请核对"],
  ],
])("the issues of %j", (record, issues) => {
  // Without a second extraction, the issues come from this one record alone.
  const found = verifyExtraction(readCase({ ...record })).issues;
  expect(found.map(({ severity, message }) => `${severity} ${message}`)).toEqual(issues);
});

test("a second extraction raises the confidence where it agrees, and asks for a review where it does not", () => {
  const report = verifyExtraction(
    readCase({
      demographics: { age: 45 },
      problems: [{ icd: "M32.1" }, { icd: "D70" }],
      labs: [lab("白细胞", 2)],
    }),
    readCase({ demographics: { age: "45 " }, problems: [{ icd: "M32.1" }], labs: [lab("白细胞", 7)] }),
  );
  // The number 45 and the text "45 " both become "45" in readCase, so they agree.
  expect(report.fieldConfidence["demographics.age"]).toEqual({ level: "high", score: 0.95 });
  // D70 is absent from the second extraction, and the leukocytes read 2 against 7. The question
  // mark in the lab's key stands for its missing date.
  expect(report.reviewQueue).toEqual(
    ["problem:D70", "lab:白细胞@?"].map((field) => ({ field, reason: "双轨不一致" })),
  );
  // The three levels add up to all fields: 2 + 6 + 2 = 10. A disagreement asks for review but does
  // not count as an error.
  expect(report.summary).toEqual({
    fields: 10,
    high: 2,
    medium: 6,
    low: 2,
    needsReview: 2,
    hasErrors: false,
  });
});

test("the card shows the clinical fields and no others", () => {
  // `patientName` and `history.family` have no place in EmrCase, so neither may reach the card.
  // The plain text under `imaging` becomes a single finding, and the drug record is printed as its
  // values in a row.
  const card = renderCaseMarkdown(
    readCase({
      caseId: "P-1",
      patientName: "张三",
      demographics: { age: 45, sex: "女" },
      encounter: { department: "风湿免疫科", admittedAt: "2024-03-01", lengthOfStayDays: 12 },
      problems: [{ name: "狼疮", icd: "M32.1", rank: "primary" }],
      labs: [
        lab("白细胞", 4, "2024-12-01"),
        lab("WBC", 2.1, "2024-3-5"),
        lab("WBC", 900, "2025-01-01", "/µL"),
        lab("钾", 3.1, "", "mmol/L"),
      ],
      imaging: "胸腔积液",
      history: { medications: [{ name: "羟氯喹", dose: "0.2g" }, "钙片"], family: ["无殊"] },
    }),
  );
  // Blank lines are filtered out first, so spacing is not tested. The value 900 shows its own unit
  // and a question mark, because /µL differs from the heading's unit and is not converted.
  expect(card.split("\n").filter(Boolean)).toEqual([
    "# 病历卡（已脱敏）",
    "> 病例 P-1",
    "## 基本信息",
    "45岁 女 · 风湿免疫科 · 住院12天（2024-03-01 → —）",
    "## 问题列表（诊断）",
    "1. 狼疮 (M32.1) 【主要】",
    "## 化验时间序列",
    "- **白细胞**（10^9/L，参考 3.5–9.5）：2024-3-5 2.1↓ → 2024-12-01 4 → 2025-01-01 900 /µL?",
    "- **钾**（mmol/L，无参考范围）：— 3.1?",
    "## 影像",
    "- 胸腔积液",
    "## 既往与用药",
    "- 用药：羟氯喹 0.2g；钙片",
    "---",
    "以上为结构化辅助参考，非诊断结论。请执业医师核对原始病案后裁定。",
  ]);
});
