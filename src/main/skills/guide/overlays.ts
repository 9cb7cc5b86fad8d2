import type { Locale } from "../../../shared/locales/index.ts";

/**
 * Corrections for skills of an outside publisher, for whoever installs them. Their files stay as published, so that
 * their updates apply; the guide's word goes before theirs.
 */
const SKILL_PLATFORM_OVERLAYS: ReadonlyMap<string, { readonly en: string; readonly zh: string }> = new Map([
  [
    "anthropics-docx",
    {
      en: "Probe for a Word library (Node.js docx or python-docx) and use whichever is there; one that is missing does not make Word output unavailable. Preserve a supplied template. Always set the font pair, the Latin font in the ascii and hAnsi slots and the East Asian font in w:eastAsia (for example Arial with Microsoft YaHei), on the document defaults and on every style: with a Latin font alone each machine substitutes another CJK font. Render and inspect the output before you call it verified.",
      zh: "先探测可用的 Word 库（Node.js 的 docx 或 python-docx），有哪个用哪个；缺少其中一个不代表无法生成 Word。提供了模板就保留模板。必须在文档默认值和每个样式上成对设置字体：ascii 和 hAnsi 用西文字体，w:eastAsia 用中文字体（例如 Arial 配微软雅黑）；只设西文字体会让每台电脑替换成不同的中文字体。渲染并检查之后才能声称已验证。",
    },
  ],
  [
    "anthropics-pptx",
    {
      en: "Probe for a presentation library (pptxgenjs or python-pptx) and use whichever is there. Slide backgrounds are light by default; use a dark one only when the background and a light text colour are set as a pair with a contrast of at least 4.5 to 1. Set Latin and East Asian typefaces as a pair on every text run. Use a sub-agent for the quality check when there is one; otherwise run the same visual check yourself, and never skip it.",
      zh: "先探测可用的演示文稿库（pptxgenjs 或 python-pptx），有哪个用哪个。幻灯片默认使用浅色背景；只有背景与浅色文字成对设置且对比度不低于 4.5:1 时才可用深色背景。每个文本段都要成对设置西文和中文字体。有子代理时用它做质量检查，否则自己做同样的视觉检查，不得跳过。",
    },
  ],
  [
    "anthropics-pdf",
    {
      en: "Probe for ReportLab first and draw the PDF with it when it can be imported; otherwise write a structured DOCX or source document and export it through LibreOffice. Use pypdf for deterministic manipulation, and the font file in TOVIX_CJK_FONT_PATH, where it is set, for non-Latin text. Never install dependencies ad hoc; say plainly which runtime is missing.",
      zh: "先探测 ReportLab，能导入就用它直接绘制 PDF；否则先写结构化的 DOCX 或源文档，再用 LibreOffice 导出。确定性的处理用 pypdf；设置了 TOVIX_CJK_FONT_PATH 时用该字体文件绘制非拉丁文字。不要临时安装依赖，缺少运行时要明确说明。",
    },
  ],
]);

/** Its heading begins with "Tool Protocol", so it stays when the guide is cut for a small model. */
export function buildSkillOverlaySection(skills: readonly { id: string }[], locale: Locale): string {
  const lines = skills.flatMap(({ id }) => {
    const overlay = SKILL_PLATFORM_OVERLAYS.get(id);
    if (!overlay) return [];
    return [locale === "zh-CN" ? `- ${id}：${overlay.zh}` : `- ${id}: ${overlay.en}`];
  });
  return lines.length ? ["## Tool Protocol Overrides", "", ...lines].join("\n") : "";
}
