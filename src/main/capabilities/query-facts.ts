/*
 * Reduces a request to a flat set of yes-or-no facts by which skills are scored. A probe over the
 * doubled text and the kinds of the attached files feed four groups: pictures, documents, subjects
 * and software. Documents need to know whether pictures are shown, and software needs some
 * document and subject facts, so the order matters. Within the groups, broad signs are narrowed by
 * others, so that one topic can rule out another.
 */
import WORDS from "./keywords.json" with { type: "json" };
import { type FileFacts, fileFacts, Probe } from "./probe.ts";
import type { CapabilityRequest } from "./types.ts";

/** The ways in which a text points at an attached item of one kind. */
function reference(english: string, chinese: string, pointed: string, between = ""): RegExp {
  // In `pointed` the first "*" is a placeholder for the Chinese words and not a quantifier:
  // "(?:这份|该)*" becomes 这份 or 该 followed by one of them. Without a "*" the pattern stands as
  // given.
  const forms = [
    `(?:uploaded|attached|current|this|the)\\s+${between}(?:${english})`,
    `(?:${english})\\s+(?:uploaded|attached)`,
    `(?:上传的?|附件[里中的]?)(?:${chinese})`,
    pointed.replace("*", `(?:${chinese})`),
  ];
  // No flag for case is needed, as the probe holds lower-case text. Without a global flag, test()
  // keeps no position between requests.
  return new RegExp(forms.join("|"));
}

const MEDIA = reference(
  "video|audio|movie|clip|recording|mp4|mov|mp3|wav",
  "视频|音频|录音|素材",
  "这[段个](?:视频|音频|录音)",
);
/**
 * Up to three words may stand between, so "the old holiday photo" points at an image.
 */
const IMAGE = reference(
  "image|picture|photo|screenshot|png|jpg|jpeg|webp",
  "图片|图像|照片|截图|产品图|商品图|素材",
  "这[张个]*",
  "(?:[\\w-]+\\s+){0,3}",
);
const SPREADSHEET = reference(
  "workbook|spreadsheet|worksheet|excel|csv|sheet",
  "工作簿|表格|电子表格|excel|csv",
  "(?:这份|该)*",
);
const DOCUMENT = reference(
  "contract|agreement|document|report|file",
  "合同|协议|文档|报告|文件",
  "(?:这份|该)*",
);
/**
 * The dotted gaps are bounded and stay within a line. "change it to png" matches, while "change
 * it" names no format and does not.
 */
const IMAGE_CHANGE =
  /save\s+as|remove.{0,20}background|(?:change.{0,30}\bto\b.{0,20}|[改转]成.{0,12})(?:png|jpe?g|webp|gif|tiff?|bmp|avif)/;
const UI_PAGE = /(?:landing|web)\s*page|login\s*(?:page|screen)|admin\s*(?:page|screen|interface)/;

export type QueryFacts = ReturnType<typeof queryFacts>;

/** What a request in Chinese or English is about, by its keywords and the kinds of its files. */
export function queryFacts({ text = "", files }: CapabilityRequest) {
  // The request stands twice, so that a rule "A, then B" holds for both orders within one line.
  const probe = new Probe(`${text} ${text}`);
  const file = fileFacts(files);
  const pictures = pictureFacts(probe, file);
  const documents = documentFacts(probe, file, pictures.showsPictures);
  const subjects = subjectFacts(probe);
  const software = softwareFacts(probe, file, { ...documents, ...subjects });
  // The probe goes along for keyword rules that scoring adds on its own. The groups must not share
  // a name, since a later one would overwrite an earlier.
  return { probe, ...pictures, ...documents, ...subjects, ...software };
}

function pictureFacts(probe: Probe, file: FileFacts) {
  const media = file.media || probe.matches(MEDIA);
  const referencedImage = probe.matches(IMAGE);
  // The mere word makes this true, but showsPictures below asks for a file or a phrase that points
  // at one.
  const image = file.image || referencedImage || probe.has(WORDS.image);
  const mediaTranscode = media && probe.has(WORDS.mediaTranscode);
  const imageTransform = image && (probe.has(WORDS.imageTransform) || probe.matches(IMAGE_CHANGE));
  // Creating needs both a visual subject and a wish to create. In these patterns "poster", "cover"
  // and "storyboard" count as both, "image" and "video" only as the subject.
  const visualCreative =
    probe.has(WORDS.visualCreative) || probe.matches(/\b(?:poster|cover|image|video|storyboard)\b/);
  const creates = probe.has(WORDS.creativeCreate) || probe.matches(/\b(?:poster|cover|storyboard)\b/);
  return {
    image,
    mediaTranscode,
    showsPictures: file.image || referencedImage || media,
    promptEnhance: probe.has(WORDS.promptEnhance) || probe.hasInOrder("改写", "提示"),
    creativeCreate: !mediaTranscode && !imageTransform && visualCreative && creates,
    imageReview: file.image && probe.has(WORDS.imageReview),
    runtime: mediaTranscode || imageTransform || probe.has(WORDS.runtime) || probe.hasInOrder("专业", "引擎"),
  };
}

function documentFacts(probe: Probe, file: FileFacts, showsPictures: boolean) {
  // An attached PDF always counts. The word alone does not count beside an Office file or a
  // picture: in "turn this photo into a pdf" the photo is the subject.
  const pdf = file.pdf || (!file.office && !showsPictures && probe.has(WORDS.pdf));
  // Attached or pointed at, a spreadsheet stands beside a PDF; a keyword alone gives way to it.
  const xlsx = file.xlsx || probe.matches(SPREADSHEET) || (!pdf && probe.has(WORDS.xlsx));
  const pptx = file.pptx || probe.has(WORDS.pptx);
  const pptQa = pptx && probe.has(WORDS.pptQa);
  const engineeringRules = probe.has(WORDS.engineeringRules);
  const documentDraft = !engineeringRules && !pdf && probe.has(WORDS.documentDraft);
  const referencedDocument = probe.matches(DOCUMENT);
  const verifies = probe.has(WORDS.documentVerification) || probe.hasInOrder("表格", "版式|布局");
  return {
    ...{ pdf, xlsx, pptx, pptQa, engineeringRules, documentDraft, referencedDocument },
    sourceOfficeFile: file.office,
    pdfForm: pdf && probe.has(WORDS.pdfForm),
    evidenceLookup: probe.has(WORDS.evidenceLookup),
    readSummary: probe.has(WORDS.readSummary) || probe.hasInOrder("说明", "内容"),
    templateFill: probe.has(WORDS.templateFill),
    documentVerification: !pptQa && (referencedDocument || file.pdf || file.office) && verifies,
    spreadsheetAnalysis: xlsx && probe.has(WORDS.spreadsheetAnalysis),
    office: file.pdf || file.office || probe.has(WORDS.office),
    docx: file.docx || (!file.pptx && (documentDraft || probe.has(WORDS.docx))),
  };
}

function subjectFacts(probe: Probe) {
  const stockResearch = probe.has(WORDS.stockResearch);
  const skillQuality = probe.has(WORDS.skillQuality) && probe.has(WORDS.skillQualityAction);
  const intentEval = probe.has(WORDS.intentEval) && probe.has(WORDS.intentEvalAction);
  return {
    ...{ stockResearch, skillQuality, intentEval },
    sourceResearch:
      stockResearch ||
      probe.has(WORDS.currentFactResearch) ||
      probe.has(WORDS.sourceResearch) ||
      probe.matches(/fact.?check/),
    agentQuality: intentEval || skillQuality || probe.has(WORDS.agentQuality),
    mail: probe.has(WORDS.mail) || probe.hasInOrder("客户", "回复"),
    webLearning:
      probe.has(WORDS.webLearning) ||
      probe.hasInOrder("自动化", "可复用") ||
      probe.matches(/logged.?in system/),
  };
}

function softwareFacts(
  probe: Probe,
  file: FileFacts,
  {
    pdf,
    xlsx,
    sourceResearch,
    webLearning,
  }: Record<"pdf" | "xlsx" | "sourceResearch" | "webLearning", boolean>,
) {
  // Spreadsheets are left out because the uses differ: codeRepair yields even to one that is only
  // mentioned, codingCore to an attached one.
  const hasOtherFile = file.image || file.pdf || file.docx || file.pptx;
  const codeRepair = !hasOtherFile && !xlsx && probe.has(WORDS.codeRepair);
  const mayBeUi = !pdf && !file.office;
  const uiBuildArtifact = mayBeUi && (probe.has(WORDS.uiBuildArtifact) || probe.matches(UI_PAGE));
  const uiArtifact = uiBuildArtifact || (mayBeUi && probe.has(WORDS.uiArtifact));
  const uiReview = uiArtifact && (probe.has(WORDS.uiReview) || probe.matches(/visual\s*qa/));
  const uiCreate =
    !codeRepair &&
    uiArtifact &&
    (probe.has(WORDS.uiCreate) || (uiBuildArtifact && probe.has(WORDS.uiCreateBuild)));
  // For "build a landing page" the page makes uiArtifact true, and once uiCreate holds, appCreate,
  // browserQa, uiQuality and web follow from it. Repair comes first: with codeRepair set, both
  // kinds of creating are off.
  const appCreate = !codeRepair && (uiCreate || asksForProgram(probe));
  const browserQaSignal =
    !file.office &&
    (probe.has(WORDS.browserQaSignal) ||
      probe.hasInOrder("网页", "测试") ||
      probe.matches(/browser\s+(?:qa|test|check)/));
  const browserQa = browserQaSignal || uiReview || appCreate || (uiArtifact && probe.has(WORDS.browserQa));
  const uiQuality = uiReview || uiCreate;
  return {
    ...{ codeRepair, appCreate, browserQa, uiQuality },
    web: webLearning || browserQa || uiQuality || probe.has(WORDS.web) || probe.matches(/\boa\b/),
    codingCore:
      !sourceResearch &&
      !appCreate &&
      !codeRepair &&
      !hasOtherFile &&
      !file.xlsx &&
      probe.has(WORDS.codingCore),
  };
}

/**
 * As the text is doubled, the pairs hold in either order: 脚本 before 生成 counts as well.
 */
const asksForProgram = (probe: Probe) =>
  probe.has(WORDS.appCreate) ||
  probe.hasInOrder("做一个|搭建|创建|构建", "应用|app|工具") ||
  probe.hasInOrder("开发", "应用") ||
  probe.hasInOrder("写|生成", "脚本") ||
  probe.hasInOrder("批量", "文件");
