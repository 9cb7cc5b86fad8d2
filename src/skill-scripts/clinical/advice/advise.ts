/*
 * A model only phrases. Whatever it answers: red flags come first, a suggestion without evidence is not shown, it is
 * not asked when no stored case is close enough, and the text ends by saying that it is no diagnosis.
 */
import { fieldsOf, listOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { type CaseHit, retrieveSimilar, searchKb } from "../knowledge/retrieval.ts";
import { caseSummary, type EmrCase } from "../record/emr-case.ts";
import { detectRedFlags, renderRedFlags } from "./red-flags.ts";

/** Takes a prompt. Gives a record for advice and a text for a question; anything else counts as no answer. */
export type Model = (prompt: string) => unknown;

const NON_DIAGNOSIS_FOOTER =
  "⚕\ufe0f 以上为基于既往病例与规则的**辅助参考，非诊断结论**，不含具体用药剂量决策；请执业医师结合患者实际情况裁定。";
const NO_SIMILAR_CASE =
  "信息不足：病例库中没有与该患者足够相似的既往病例。建议补充关键信息（如自身抗体谱、骨髓/影像结果）后再评估，或扩充病例库。";

const withFooter = (...lines: string[]) => [...lines, "", "---", NON_DIAGNOSIS_FOOTER].join("\n");
/**
 * `lead` goes before the reasons. The prompts leave it empty, and the list for the clinician puts
 * the score there.
 */
const hitLine = (hit: CaseHit, lead = "") =>
  `- ${caseSummary(hit.case)} 〔${lead}${hit.reasons.join("、")}〕`;

/**
 * The red flags come from the patient alone, before any search, and are in the text whether or not
 * a similar case is found. The model is called only inside the branch with relevant hits;
 * otherwise the result says `abstained`.
 */
export function buildAdvice(patient: EmrCase, library: readonly EmrCase[], model: Model, limit?: number) {
  const redFlags = detectRedFlags(patient);
  const { hits, hasRelevant } = retrieveSimilar(patient, library, limit);
  const body = hasRelevant
    ? assembleAdvice(model(buildAdvicePrompt(patient, hits)), hits)
    : ["## 参考建议", NO_SIMILAR_CASE];
  return { abstained: !hasRelevant, redFlags, markdown: withFooter(...renderRedFlags(redFlags), ...body) };
}

/**
 * The keys named in this prompt are those that `assembleAdvice` and `enforceEvidence` read: three
 * lists of records with `point`, `evidenceRefs` and `uncertainty`. A key renamed on one side only
 * would leave its section empty.
 */
function buildAdvicePrompt(patient: EmrCase, hits: readonly CaseHit[]): string {
  return [
    "你是临床辅助参考助手（仅供执业医师参考，禁止下诊断、禁止给具体用药剂量）。",
    "根据【新患者】与【相似既往病例】，给出参考方向、建议完善的检查、监测随访。",
    '严格只输出 JSON：{"differentials":[{"point":"","evidenceRefs":["病例X/化验Y/指南"],"uncertainty":""}],"workup":[...],"monitoring":[...]}',
    "每条建议必须在 evidenceRefs 注明依据（相似病例编号 / 具体化验 / 指南名）；没有依据的不要写。",
    ...["", "【新患者】", caseSummary(patient)],
    ...["", "【相似既往病例】", ...hits.map((hit) => hitLine(hit))],
  ].join("\n");
}

/**
 * An entry without a `point` is left out and not counted. One with a `point` but no usable
 * reference counts as dropped: `evidenceRefs` of `["", null]` leaves nothing, so `kept` stays
 * empty and `dropped` is 1.
 */
function enforceEvidence(suggestions: unknown): { kept: string[]; dropped: number } {
  const stated = recordsOf(suggestions).filter(({ point }) => point);
  const kept = stated.flatMap(({ point, evidenceRefs, uncertainty }) => {
    // A model may give a reference that is no text, so it is made one before `trim`.
    const evidence = listOf(evidenceRefs).filter((reference) => reference && String(reference).trim());
    const doubt = uncertainty ? `（不确定性：${uncertainty}）` : "";
    return evidence.length ? `- ${point} 【证据：${evidence.join("；")}】${doubt}` : [];
  });
  return { kept, dropped: stated.length - kept.length };
}

/**
 * Copes with no answer at all: the sections are then empty, a fixed sentence takes their place,
 * and the similar cases are listed all the same.
 */
function assembleAdvice(answer: unknown, hits: readonly CaseHit[]): string[] {
  const { differentials, workup, monitoring } = fieldsOf(answer);
  const sections = [
    { title: `参考方向（基于 ${hits.length} 个相似病例）`, ...enforceEvidence(differentials) },
    { title: "建议完善的检查", ...enforceEvidence(workup) },
    { title: "监测与随访", ...enforceEvidence(monitoring) },
  ];
  // A section that kept nothing loses its title too. What it dropped still goes into the sum
  // below.
  const shown = sections.flatMap(({ title, kept }) => (kept.length ? [`## ${title}`, ...kept] : []));
  const hidden = sections.reduce((sum, { dropped }) => sum + dropped, 0);
  return [
    ...(shown.length ? shown : ["## 参考建议", "模型未给出有充分证据支撑的建议；建议人工复核相似病例。"]),
    ...(hidden ? ["", `> 注：已隐去 ${hidden} 条无证据支撑的建议（不展示未grounded内容）。`] : []),
    ...["", "## 相似病例（出处）", ...hits.map((hit) => hitLine(hit, `相似度 ${hit.score.toFixed(1)}：`))],
  ];
}

/**
 * Has no patient, hence no red flags. When the search finds nothing relevant it returns before the
 * model is called, so an answer given beforehand is not used either.
 */
export function answerQuestion(library: readonly EmrCase[], question: string, model: Model, limit?: number) {
  const { hits, hasRelevant } = searchKb(library, { query: question, limit });
  if (!hasRelevant)
    return {
      abstained: true,
      markdown: withFooter("知识库中没有与该问题相关的病例,无法作答。建议先导入相关病案,或换个问法。"),
    };
  const prompt = [
    "你是病例知识库问答助手(仅供执业医师参考,非诊断,不给具体用药剂量)。",
    '只依据下列【命中病例】回答问题,引用具体病例编号/化验/诊断作为出处;命中病例没有的信息,回答"现有病例未记录",不要编造。',
    ...["", `【问题】${question}`],
    ...["", "【命中病例】", ...hits.map((hit) => hitLine(hit))],
  ].join("\n");
  // A blank answer such as " " counts as none: a fixed sentence replaces it, and the cases found
  // still follow as sources.
  const body = textOf(model(prompt)).trim() || "(未获得模型回答;以下为命中的相关病例,请人工查阅。)";
  const sources = hits.map((hit) => `- ${caseSummary(hit.case)}`);
  return { abstained: false, markdown: withFooter(body, "", "## 依据病例(出处)", ...sources) };
}
