import MODES from "./modes.json" with { type: "json" };

/** What kind of picture it is, and so how the answer is to be laid out: under headings, or as JSON. */
interface VisionMode {
  readonly mode: string;
  readonly headings?: readonly string[] | undefined;
  readonly schema?: object | undefined;
}

const ONLY_GUESSED =
  "\nThat image type was guessed from words alone. When the image shows something else, ignore it and the structure above.";

function inferVisionMode(userText: string, labels: readonly string[]): VisionMode {
  const haystack = [userText, ...labels].join(" ").toLowerCase();
  return (
    MODES.special.find(({ keywords }) => keywords.some((word) => haystack.includes(word))) ?? MODES.general
  );
}

/** One prompt for all images of a message, which have these labels. */
export function buildVisionPrompt(userText: string, labels: readonly string[]): string {
  const mode = inferVisionMode(userText, labels);
  return [
    "You are the visual recognition layer of an AI chat product. Your output is evidence context for the main model that follows.",
    "Do not write implementation code, CSS or full plans. Extract structured facts and leave the action to the downstream model.",
    "Do not give a generic description. Answer first what the user actually wants to know.",
    'Whatever you cannot see clearly, cannot determine or can only guess, state under "Uncertainties".',
    "",
    `User question: ${userText.trim() || "The user uploaded an image without providing text."}`,
    `Inferred image type: ${mode.mode}`,
    "",
    ...answerLayout(mode),
    // "UI" stands in "fruit" and "quiero", too, and only who sees the picture can tell.
    ...(mode === MODES.general ? [] : [ONLY_GUESSED, ...answerLayout(MODES.general)]),
  ].join("\n");
}

function answerLayout({ headings = [], schema }: VisionMode): string[] {
  if (schema) {
    return [
      "Output JSON only, without Markdown fences, in exactly this schema:",
      JSON.stringify(schema, null, 2),
      "List only problems that are visible in the image. Return an empty issues array when none is visible.",
    ];
  }
  return [
    "Please output using the following structure:",
    "[Image Recognition Result]",
    "Type:",
    "Conclusion related to user question:",
    "Visible text / OCR:",
    ...headings,
    "Uncertainties:",
  ];
}
