import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";

/** By what a picture of a page weighs. Services refuse a request with too many or too large ones. */
const [MOST_IN_TURN, MOST_OF_EARLIER_TURNS] = [40, 6];
const CHARS_OF_PAGE = 400_000;
/** The user may still speak of what came with these. */
const LATEST_REQUESTS = 5;
const LEFT_OUT =
  "[Tovix: You have looked at the picture that came with this result, and it is left out now. To see it again, read its file once more.]";

interface Message {
  readonly info: { readonly role: string };
  readonly parts: readonly LooseRecord[];
}

interface Picture {
  readonly place: number;
  readonly weight: number;
  /** Of the user's request that it came with, from 1. Those that a tool has shown have none. */
  readonly request?: number;
  readonly leaveOut: () => void;
}

/**
 * Leaves out what the model has looked at and gone on from, the oldest first. What leaves is decided message by message, and
 * down to half of what may stay: so the history is the same from one request to the next, which the service's cache needs.
 */
export function leaveOutOlderPictures(messages: readonly Message[]): void {
  let [shown, requests, lastAnswer]: [Picture[], number, number] = [[], 0, -1];
  for (const [place, { info, parts }] of messages.entries()) {
    const isRequest =
      info.role === "user" && parts.some(({ type, synthetic }) => type === "text" && !synthetic);
    if (isRequest) requests += 1;
    if (info.role === "assistant") lastAnswer = place;
    const most = isRequest ? MOST_OF_EARLIER_TURNS : MOST_IN_TURN;
    const mayLeave = shown.filter(
      (one) =>
        one.place < lastAnswer && (one.request === undefined || one.request <= requests - LATEST_REQUESTS),
    );
    let weight = mayLeave.reduce((sum, one) => sum + one.weight, 0);
    const left = new Set<Picture>();
    if (weight > most)
      for (const one of mayLeave) {
        if (weight <= most / 2) break;
        weight -= one.weight;
        left.add(one);
        one.leaveOut();
      }
    shown = [
      ...shown.filter((one) => !left.has(one)),
      ...parts.flatMap((part) => picturesIn(part, place, requests)),
    ];
  }
}

const isShown = ({ type, mime }: LooseRecord) =>
  type === "file" && /^(?:image\/|application\/pdf$)/i.test(textOf(mime));

const weightOf = ({ url }: LooseRecord) => Math.max(1, textOf(url).length / CHARS_OF_PAGE);

function picturesIn(part: LooseRecord, place: number, request: number): Picture[] {
  if (isShown(part)) return [{ place, request, weight: weightOf(part), leaveOut: () => becomeText(part) }];
  const state = fieldsOf(part.state);
  const files = recordsOf(state.attachments);
  const pictures = files.filter(isShown);
  if (part.type !== "tool" || !pictures.length) return [];
  const weight = pictures.reduce((sum, one) => sum + weightOf(one), 0);
  const leaveOut = () => {
    state.attachments = files.filter((one) => !isShown(one));
    state.output = `${textOf(state.output)}\n${LEFT_OUT}`;
  };
  return [{ place, weight, leaveOut }];
}

function becomeText(part: LooseRecord): void {
  const name = textOf(part.filename);
  part.type = "text";
  part.text = `[Tovix: You have looked at the file ${name && `"${name}" `}that the user attached here, and it is left out now. To see it again, read it at its path.]`;
  for (const field of ["mime", "url", "filename"]) delete part[field];
}
