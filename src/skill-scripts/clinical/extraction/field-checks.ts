/* Finds what a model probably misread: values that cannot be, and values that contradict each other. */
import type { EmrCase, LabEntry } from "../record/emr-case.ts";
import { annotateLabs, canonicalName, hasOtherUnit, measurementsOf, possibleLab } from "../record/labs.ts";
import { exactNumber, inOrderOfDates, numberIn, timeOf } from "../record/readings.ts";

/**
 * `field` is a path into the case, such as `labs[2]`, with indexes that count from 0.
 */
export interface Issue {
  readonly field: string;
  readonly severity: "error" | "warn";
  readonly message: string;
}

/** What a living patient can have, far wider than the reference ranges. */
const LAB_PLAUSIBLE = new Map<string, readonly [lowest: number, highest: number]>([
  ["白细胞", [0, 200]],
  ["中性粒细胞", [0, 200]],
  ["淋巴细胞", [0, 100]],
  ["血红蛋白", [0, 300]],
  ["血小板", [0, 3000]],
  ["钾", [1, 10]],
]);

/** A word of a diagnosis, and the lab that it says is low. */
const IMPLIED_LOW_LABS = Object.entries({
  白细胞减少: "白细胞",
  血小板减少: "血小板",
  中性粒细胞减少: "中性粒细胞",
  淋巴细胞减少: "淋巴细胞",
  贫血: "血红蛋白",
  低钾: "钾",
});

/** ICD-10 with the Chinese national extensions, such as D70.x04. */
const ICD_RE = /^[a-z]\d\d(?:\.[\dx]+)?$/i;
/**
 * Compared in lower case, so entries have to be written that way.
 */
const SEX_ENUM = ["男", "女", "male", "female", "m", "f"];
const DAY_MS = 86_400_000;

/**
 * Takes any value as the condition, so that a check can write `icd && ...`: an empty text then
 * gives no issue.
 */
const warnIf = (holds: unknown, field: string, message: string): Issue[] =>
  holds ? [{ field, severity: "warn", message }] : [];
const error = (field: string, message: string): Issue[] => [{ field, severity: "error", message }];

/**
 * Collects every issue instead of stopping at the first. Missing values mostly pass, since these
 * checks are about what was read wrongly.
 */
export function validateFields(emr: EmrCase): Issue[] {
  return [
    ...checkStay(emr),
    ...checkDemographics(emr),
    ...emr.problems.flatMap(({ icd }, index) =>
      warnIf(icd && !ICD_RE.test(icd), `problems[${index}].icd`, `ICD 编码格式可疑：${icd}`),
    ),
    ...emr.labs.flatMap((lab, index) => checkLab(lab, `labs[${index}]`)),
    ...checkUnits(emr),
    ...checkDiagnosesAgainstLabs(emr),
  ];
}

/**
 * The two dates are compared only when both can be read. A date that is absent gives no issue, one
 * that is there but can't be read gives a warning.
 */
function checkStay({ encounter: { admittedAt, dischargedAt, lengthOfStayDays } }: EmrCase): Issue[] {
  const [from, to] = [timeOf(admittedAt), timeOf(dischargedAt)];
  if (from === null || to === null)
    return [
      ...warnIf(admittedAt && from === null, "encounter.admittedAt", "入院日期无法解析"),
      ...warnIf(dischargedAt && to === null, "encounter.dischargedAt", "出院日期无法解析"),
    ];
  const span = Math.round((to - from) / DAY_MS);
  // A length that is missing or no exact number is replaced by the span, and so never differs. One
  // day of difference is allowed: for a span of 4 days, 5 passes and 6 gives a warning.
  const differs = Math.abs((exactNumber(lengthOfStayDays) ?? span) - span) > 1;
  return [
    ...(from > to ? error("encounter", "入院日期晚于出院日期") : []),
    ...warnIf(
      differs,
      "encounter.lengthOfStayDays",
      `住院天数(${lengthOfStayDays})与日期跨度(${span})不一致`,
    ),
  ];
}

/**
 * An age that is given but holds no number is warned about like one outside 0 to 120.
 */
function checkDemographics({ demographics: { age, sex } }: EmrCase): Issue[] {
  const years = numberIn(age);
  return [
    ...warnIf(age && (years === null || years < 0 || years > 120), "demographics.age", "年龄超出合理范围"),
    ...warnIf(sex && !SEX_ENUM.includes(sex.toLowerCase()), "demographics.sex", "性别取值异常"),
  ];
}

function checkLab(lab: LabEntry, field: string): Issue[] {
  const { name, value, unit } = lab;
  const number = numberIn(value);
  // Ends the check here, since the range needs a number. The lab gets this one error and no
  // warning about its unit.
  if (number === null) return error(field, `化验值非数值：${name} = ${value}`);
  // The ranges hold for the unit of the reference table only. A value in another unit is not
  // measured against them; `checkUnits` reports it.
  const bounds = !hasOtherUnit(lab) && LAB_PLAUSIBLE.get(canonicalName(name));
  // Both bounds are still plausible: potassium of 10 passes, 10.5 is an error.
  const isImplausible = bounds && (number < bounds[0] || number > bounds[1]);
  const possible = possibleLab(lab);
  return [
    ...warnIf(possible, field, `${name} 可能是${possible}，但名称未能识别，未判读，请人工核对`),
    ...(isImplausible ? error(field, `${name} ${value} 超出生理范围(疑似识别错误)`) : []),
    ...warnIf(!unit, field, `${name} 缺少单位`),
  ];
}

/** No rule judges such a value, and it may be a critical one. */
function checkUnits(emr: EmrCase): Issue[] {
  // The index is reported as a place in `emr.labs`, so `annotateLabs` has to keep the order and
  // the number of the entries.
  return annotateLabs(emr).flatMap((lab, index) => {
    const message = `${lab.name} ${lab.value} ${lab.unit} 的单位与参考表不同，未判读，请人工核对`;
    return warnIf(LAB_PLAUSIBLE.has(lab.name) && hasOtherUnit(lab), `labs[${index}]`, message);
  });
}

/**
 * A diagnosis is doubted only on the evidence of a lab that is flagged normal or high. Without a
 * measurement, or with one that has no such flag, nothing is said. A name that contains several of
 * the words is checked for each.
 */
function checkDiagnosesAgainstLabs(emr: EmrCase): Issue[] {
  return emr.problems.flatMap(({ name }) =>
    IMPLIED_LOW_LABS.filter(([keyword]) => name.includes(keyword)).flatMap(([, lab]) => {
      // Only the last measurement in order of dates counts, so an earlier low value doesn't
      // prevent the warning.
      const flag = inOrderOfDates(measurementsOf(emr, lab)).at(-1)?.flag;
      const message = `诊断「${name}」与化验不一致：${lab} 当前为 ${flag}，请核对`;
      return warnIf(flag === "normal" || flag === "high", "consistency", message);
    }),
  );
}
