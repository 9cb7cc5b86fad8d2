import type { GateVerdict, ShownDocument, ShownPicture } from "../../shared/engine-plugins/index.ts";
import { placesOfValue, textOfWords, withValuesAsWritten } from "../../shared/picture-words/index.ts";
import { type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { appendNote } from "../tool-result.ts";
import { ON_PICTURE, type SecretQuestions } from "./secret-questions.ts";

const NOT_COVERED =
  "[Tovix: a picture is left out here, since passwords or keys stand on it that could not be covered.]";

const NO_PDF =
  'So `read` does not show you this PDF. `node "$TOVIX_EXTRACT_SCRIPT" --text FILE` gives its text without them, and pictures of its ' +
  "pages have them covered";

interface Gate {
  /** From which the picture was read. */
  readonly file: string;
  ask(shown: ShownPicture | ShownDocument): Promise<GateVerdict>;
  /** What the model was not shown in texts. */
  readonly hidden: readonly string[];
  judge(text: string): ReturnType<SecretQuestions["judge"]>;
}

interface Picture {
  readonly url: string;
  change(url: string): void;
  remove(): void;
}

/** The engine's own tools attach them, and tool servers send them among their texts. */
function picturesIn(result: LooseRecord): Picture[] {
  const attached = recordsOf(result.attachments).filter(({ mime }) => textOf(mime).startsWith("image/"));
  const sent = recordsOf(result.content).filter(({ type }) => type === "image");
  const typeOf = (url: string) => /^data:([^;]+)/.exec(url)?.[1];
  return [
    ...attached.map((shown) => ({
      url: textOf(shown.url),
      change: (url: string) => Object.assign(shown, { url, mime: typeOf(url) }),
      remove: () => {
        result.attachments = recordsOf(result.attachments).filter((each) => each !== shown);
      },
    })),
    ...sent.map((shown) => ({
      url: `data:${textOf(shown.mimeType)};base64,${textOf(shown.data)}`,
      change: (url: string) =>
        Object.assign(shown, { data: url.replace(/^[^,]*,/, ""), mimeType: typeOf(url) }),
      remove: () => {
        result.content = recordsOf(result.content).filter((each) => each !== shown);
      },
    })),
  ];
}

/**
 * Has the host make large pictures smaller: while the engine does, for seconds, no conversation goes on. What stands on one is judged as
 * a text is, and covered where the model must not see it.
 */
export async function showPictures(result: LooseRecord, gate: Gate): Promise<void> {
  const show = async (shown: Picture) => {
    const isToRecognise = gate.hidden.length > 0;
    const given = { picture: shown.url, file: gate.file, isToRecognise };
    const { picture = shown.url, message, words = [], areRecognised } = await gate.ask(given);
    if (picture !== shown.url) shown.change(picture);
    if (message) appendNote(result, message);
    const written = areRecognised ? withValuesAsWritten(words, gate.hidden) : words;
    const judged = written && (await gate.judge(textOfWords(written)));
    if (!judged) return;
    const places = judged.hidden.map((value) => placesOfValue(value, written).flat());
    const covered = places.every((words) => words.length > 0)
      ? await gate.ask({ picture, covers: places.flat() }).catch(() => null)
      : null;
    if (covered?.picture) shown.change(covered.picture);
    else shown.remove();
    appendNote(result, covered?.picture ? judged.noteOn(ON_PICTURE) : NOT_COVERED);
  };
  await Promise.all([showPdf(result, gate), ...picturesIn(result).map(show)]);
}

/** Some models take whole PDFs, on which nothing can be covered. */
async function showPdf(result: LooseRecord, { file, ask, judge }: Gate): Promise<void> {
  const others = recordsOf(result.attachments).filter(({ mime }) => mime !== "application/pdf");
  if (others.length === recordsOf(result.attachments).length) return;
  const { text } = await ask({ shownDocument: file });
  const judged = text ? await judge(text) : null;
  if (!judged) return;
  result.attachments = others;
  appendNote(result, judged.noteOn(NO_PDF));
}
