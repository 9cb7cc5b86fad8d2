/*
 * Tests de-identification from both sides: personal data must be gone from the result, and
 * clinical content must come through unchanged. The table of leaks runs through `finalizeCase`, so
 * the card, the findings and the audit are searched as well as the record. The later tests call
 * `deidentifyCase` directly to pin down what is kept, the audit counts and the pseudonyms.
 */
import { expect, test } from "vitest";
import { finalizeCase } from "../extraction/finalize-case.ts";
import { deidentifyCase } from "./deidentify.ts";

const ID = "110101199003071234";
const prose = (presentIllness: string) => ({ narrative: { presentIllness } });

test.each<[what: string, raw: Record<string, unknown>, secret: RegExp]>([
  [
    "numbers in prose",
    prose(`证${ID}，11010119900307123X，110101900307123，电话13800138000，010-12345678`),
    /\d{4}/,
  ],
  [
    "numbers as people type them",
    prose("138 0013 8000，+8613800138000，１３８００１３８０００，(010)12345678，110101 19900307 1234"),
    /[\d０-９]{4}/,
  ],
  ["numbers given as numbers", { note: [13800138000], idNumber: Number(ID), other: Number(ID) }, /\d{6}/],
  [
    "a known number glued to letters",
    { idNumber: ID, phone: "13800138000", ...prose(`ID${ID} Tel13800138000`) },
    /1990|1380/,
  ],
  [
    "the record number in prose",
    { caseId: "ZY-778899", provenance: { source: "scans/ZY778899.pdf" } },
    /778899/,
  ],
  [
    "address, birthday and employer in prose",
    {
      demographics: { address: "朝阳区幸福路8号", dob: "1990-03-07", 工作单位: "红星机械厂" },
      ...prose("1990-03-07生，住朝阳区幸福路8号，红星机械厂工人，a.b@example.org"),
    },
    /幸福|1990|红星|example/,
  ],
  [
    "a bare name",
    {
      name: "张三",
      demographics: { Name: "李四" },
      patient: { name: "王五" },
      problems: [{ name: "张三、李四、王五之病" }],
    },
    /张三|李四|王五/,
  ],
  [
    "a long name, and its parts",
    {
      patientName: "阿卜杜热合曼·买买提明",
      narrator: "Anna Schmidt",
      ...prose("阿卜杜热合曼诉，Mrs SCHMIDT"),
    },
    /阿卜杜|schmidt/i,
  ],
  [
    "a name with gaps, and one inside another",
    { 姓名: "张 三", 联系人: "张三丰", ...prose("张三，张\u3000三，张\u200b三，张三丰") },
    /[张三丰]/,
  ],
  [
    "a contact in any shape",
    { contact: [{ name: "李四" }, "王五（配偶）13900139000"], ...prose("李四与王五陪同") },
    /李四|王五/,
  ],
  [
    "keys in other spellings, and a name as a key",
    { " Patient_Name": "张三", "ID Number": ID, notes: { 张三: "好转" } },
    /张三|1990/,
  ],
  [
    "fields of the form copied into prose",
    {
      ...prose("姓名：赵六性别：男 住址：海淀区学院路1号，住院号:556677。"),
      history: { past: ["赵六无殊"] },
    },
    /赵六|学院|556677/,
  ],
  [
    "a person as a text, or as a row of a table",
    { patient: "张三", labs: [{ name: "联系人", value: "李四" }] },
    /张三|李四/,
  ],
])("nothing is left of %s", (_what, raw, secret) => {
  const result = finalizeCase(raw, { salt: "key" });
  // Pseudonyms are taken out first, because their hex digits could by chance match a pattern such
  // as four digits in a row.
  expect(JSON.stringify(result).replace(/P-[0-9a-f]{12}/g, "")).not.toMatch(secret);
  expect(deidentifyCase(result.case, "key").deidentified).toEqual(result.case);
});

test("clinical content stays as it is", () => {
  // Near misses: `lip` and `ANA` contain parts of the name An Li, the date begins with the record
  // number 2024, and 150000 is a long number that identifies nobody.
  const clinical = {
    encounter: { admittedAt: "2024-03-01" },
    problems: [{ name: "贫血", icd: "I10.x00x031" }],
    labs: [
      { name: "ANA", value: 0.123456789012345 },
      { name: "血小板", value: 150000 },
    ],
    ...prose("患者本人诉 lip 肿，家族史不详，血压 138/80"),
  };
  // 患者本人 and 不详 are fillers, so their fields are dropped while the same words in the prose stay.
  const personal = { patientName: "An Li", narrator: "患者本人", address: "不详", mrn: "2024" };
  expect(deidentifyCase({ ...clinical, ...personal }, "key").deidentified).toEqual({
    ...clinical,
    mrn: expect.any(String),
  });
});

test("pseudonyms link one patient under one key, and nobody else", () => {
  const { deidentified, audit } = deidentifyCase({ idNumber: ID, caseId: "778899" }, "key");
  // The dropped field is `idNumber`; the two pseudonyms are `caseId` and the `patientKey` made
  // from the identity number.
  expect(audit).toEqual({ dropped: 1, pseudonymized: 2, textScrubbed: 0 });
  expect(deidentified.patientKey).toMatch(/^P-[0-9a-f]{12}$/);
  // Another key, a nested place and a leading blank must still lead to the same pseudonym.
  expect(deidentifyCase({ demographics: { 身份证号: ` ${ID}` } }, "key").deidentified.patientKey).toBe(
    deidentified.patientKey,
  );
  expect(deidentifyCase({ idNumber: ID }, "other").deidentified.patientKey).not.toBe(deidentified.patientKey);
  // Fillers get no pseudonym: there is no `patientKey`, and `caseId` stays as an empty string.
  expect(deidentifyCase({ idNumber: "不详", caseId: "-" }, "key").deidentified).toEqual({ caseId: "" });
  expect(() => deidentifyCase({}, "")).toThrow();
});
