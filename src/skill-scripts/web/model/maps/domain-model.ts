import type { SpecAction } from "../spec.ts";
import { actionKeywords, actionName, objectNameOf } from "./action-texts.ts";
import type { Evidence, LearnedScan } from "./evidence.ts";

const NAMES_A_FIELD = /field|form|date|keyword|status|amount|reason|字段|表单|日期|关键词|状态|金额|原因/i;

function scannedObject({ id, name, sourceUrl = "", fields = [] }: LearnedScan["businessObjects"][number]) {
  return {
    id: id || (name || "scan-object").toLowerCase().replace(/[^a-z0-9]+/g, "-"),
    name: name || "Scanned object",
    sourceActions: [],
    source: "scan",
    sourceUrl,
    fields: fields.slice(0, 80),
    riskNotes: [],
  };
}

/** One for all actions whose entries end in the same word. */
function inferBusinessObjects(actions: readonly SpecAction[]) {
  const keyOf = (action: SpecAction) => objectNameOf(action).toLowerCase();
  return actions.flatMap((first) => {
    const alike = actions.filter((action) => keyOf(action) === keyOf(first));
    if (alike[0] !== first) return [];
    const steps = alike.flatMap((action) => action.steps).filter((step) => NAMES_A_FIELD.test(step));
    const notes = alike
      .filter(({ risk }) => risk !== "read")
      .map(({ name, risk, confirmation }) => `${name} is ${risk} and requires ${confirmation}`);
    return {
      id: first.id,
      name: objectNameOf(first),
      sourceActions: alike.map(actionName),
      fields: steps
        .slice(0, 20)
        .map((step) => ({ name: step.slice(0, 80), source: "action-step", confidence: "low" })),
      riskNotes: [...new Set(notes)],
    };
  });
}

/** `domain-model.json`. */
export function buildDomainModel({ spec, scan }: Evidence) {
  return {
    schemaVersion: 1,
    systemId: spec.id,
    objects: [...(scan?.businessObjects ?? []).map(scannedObject), ...inferBusinessObjects(spec.actions)],
    vocabulary: spec.actions.map((action) => ({
      action: actionName(action),
      phrases: [...new Set([action.name, ...action.intentExamples])],
      keywords: actionKeywords(action),
    })),
    unresolvedQuestions: [
      "字段含义、状态枚举、权限差异和业务对象关系需要在真实页面扫描后继续补全。",
      "如果页面包含低代码表格、Canvas 或图片按钮，需要补充视觉锚点。",
    ],
  };
}
