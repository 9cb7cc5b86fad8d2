import { tellEntry } from "../../../shared/calendar/index.ts";
import type {
  EarlierMail,
  MisplacedFile,
  PermissionRequest,
  ToldPrivate,
} from "../../../shared/records/index.ts";
import { mailRecipients, showHiddenSigns, tellOfMail } from "../../../shared/turn/index.ts";
import { distinct, recordsOf, textOf } from "../../../shared/values/index.ts";
import { el, getDateLocale, sentenceFor, t, tellNames, tellSideBySide } from "../../base/index.ts";

/** What a card says above its buttons, since it wants a second look. */
export interface Warning {
  readonly key: string;
  readonly params?: Readonly<Record<string, string>>;
  /** Whom it is about: `{to}` in its text, where one sentence serves several mails. */
  readonly to?: string;
  readonly isGrave?: boolean;
}

export function sentenceOf({ key, params, to }: Warning): string {
  const text = t(key, { ...params, ...(to && { to }) });
  return params?.why ? t("permission.meant", { text, why: params.why }) : text;
}

/** Another mail to the same person is an ordinary thing, and so is the same one where it has to go again. */
export const isUsual = ({ isConfirmed, isSame, mayGoAgain }: EarlierMail): boolean =>
  isConfirmed && (!isSame || mayGoAgain === true);

/** Whether its recipients would have the same mail twice, or might. */
export const mayArriveTwice = ({ mailsBefore = [] }: PermissionRequest): boolean =>
  !mailsBefore.every(isUsual);

/** Nobody else has looked whether it brings the right files, so the user has to. */
export const isUnchecked = ({ misplaced = [] }: PermissionRequest): boolean =>
  misplaced.some(({ fault }) => fault === "unchecked");

/** All but those about earlier mails, which a card names one by one. */
export function warningsOf(request: PermissionRequest): Warning[] {
  const {
    blackened = [],
    outdated = [],
    toldPrivate,
    misplaced = [],
    renewedFiles = [],
    mailAnswered,
    mistypedTo = [],
    noAddress,
    onlyNamed,
    namesakes,
    movedFrom = [],
    changedCard,
    changedSources,
    readFromPicture,
  } = request;
  const blackenedScans = blackened.flatMap(({ name, copy }) => (copy ? [] : name));
  return [
    ...(toldPrivate ? [aboutPrivate(toldPrivate)] : []),
    ...blackened
      .filter(({ copy }) => copy)
      .map(({ name, copy }) => ({
        ...{ key: "code.MAIL_BLACKENED", isGrave: true },
        params: { name: tellNames([name]), copy: tellNames([copy]) },
      })),
    ...(blackenedScans.length > 0
      ? [{ key: "code.MAIL_BLACKENED_SCAN", params: { names: tellNames(blackenedScans) } }]
      : []),
    ...outdated.map(({ name, source }) => ({
      ...{ key: "code.MAIL_FILE_OUTDATED", isGrave: true },
      params: { name: tellNames([name]), source: tellNames([source]) },
    })),
    ...misplaced.map(aboutMisplaced),
    ...(renewedFiles.length > 0
      ? [{ key: "permission.renewedFiles", params: { names: tellNames(renewedFiles) } }]
      : []),
    ...(noAddress ? [{ key: "code.MAIL_NO_ADDRESS", to: noAddress }] : []),
    ...mistypedTo.map(({ address, known }) => ({
      ...{ key: "permission.mistypedTo", to: address, isGrave: true },
      params: { known: tellNames([known]) },
    })),
    ...(readFromPicture?.to ? [{ key: "permission.readFromPicture", to: readFromPicture.to }] : []),
    ...(readFromPicture?.known ? [{ key: "permission.knownAlike", to: readFromPicture.known }] : []),
    ...(mailAnswered?.isOthers && mistypedTo.length === 0
      ? [{ key: "code.MAIL_ANSWERS_OTHERS", isGrave: true }]
      : []),
    ...(mailAnswered?.wantedAt
      ? [{ key: "code.MAIL_WANTED_AT", params: { to: tellNames(mailAnswered.wantedAt) } }]
      : []),
    // Most such addresses are honest.
    ...(onlyNamed ? [{ key: "code.MAIL_ADDRESS_NAMED", to: onlyNamed }] : []),
    ...(namesakes ? [{ key: "code.MAIL_NAMESAKES", params: { names: namesakes } }] : []),
    ...movedFrom.map((entry) => ({
      key: "permission.movedFrom",
      params: { entry: tellEntry({ ...entry, place: "", end: "" }, getDateLocale(), tellSideBySide) },
    })),
    ...(changedCard ? [{ key: "permission.changedCard", params: { name: changedCard } }] : []),
    ...(changedSources
      ? [{ key: "permission.changedSources", params: { names: tellNames(changedSources) } }]
      : []),
  ];
}

/** In the user's language. */
const weekdayOf = (day: string): string =>
  new Date(day).toLocaleDateString(getDateLocale(), { weekday: "long", timeZone: "UTC" });

function aboutMisplaced({ fault, name, folder = "", day, why }: MisplacedFile): Warning {
  const warning = { key: `permission.misplaced.${fault}`, isGrave: !fault.startsWith("unchecked") };
  const reason = why && { why: tellNames([why]) };
  return fault === "unnamed" || fault === "unwilling"
    ? { ...warning, to: name, params: { ...reason } }
    : {
        ...warning,
        params: {
          name: tellNames([name]),
          folder: tellNames([folder]),
          ...(day && { day: weekdayOf(day) }),
          ...reason,
        },
      };
}

function aboutPrivate({ of, files, inWords }: ToldPrivate): Warning {
  const names = tellNames(of);
  const places = [...files, ...(inWords ? [t("permission.textOfMail")] : [])];
  return places.length > 0
    ? { key: "code.MAIL_TELLS_PRIVATE", isGrave: true, params: { names, places: tellNames(places) } }
    : { key: "permission.mayTellPrivate", params: { names } };
}

interface SharedFile {
  readonly path: string;
  readonly mails: readonly PermissionRequest[];
}

/**
 * The files that several people would get, while each other mail brings one of its own: somebody may get what was meant for another. A file
 * for all of them is meant so.
 */
export function filesOfSeveral(mails: readonly PermissionRequest[]): readonly SharedFile[] {
  const takers = new Map<string, PermissionRequest[]>();
  for (const mail of mails)
    for (const path of distinct(recordsOf(mail.input?.attachments).map((file) => textOf(file.path))))
      takers.set(path, [...(takers.get(path) ?? []), mail]);
  const withFiles = distinct([...takers.values()].flat());
  const withOwn = new Set([...takers.values()].flatMap((all) => (all.length === 1 ? all : [])));
  return [...takers].flatMap(([path, meant]) => {
    const others = withFiles.filter((mail) => !meant.includes(mail));
    const isDoubtful = others.length > 0 && others.every((mail) => withOwn.has(mail));
    return isDoubtful && distinct(meant.map((mail) => namesOf([mail]))).length > 1
      ? [{ path, mails: meant }]
      : [];
  });
}

function doubtsAboutEarlier({ mailsBefore = [] }: PermissionRequest): Warning[] {
  const doubtful = mailsBefore.filter((mail) => !isUsual(mail));
  return [
    ...(doubtful.some(({ isConfirmed }) => !isConfirmed)
      ? [{ key: "permission.mails.inDoubt", isGrave: true }]
      : []),
    ...(doubtful.some(({ isConfirmed }) => isConfirmed)
      ? [{ key: "permission.mails.sentBefore", isGrave: true }]
      : []),
  ];
}

const earlierOnes = ({ mailsBefore = [] }: PermissionRequest): Warning[] =>
  mailsBefore
    .filter((mail) => isUsual(mail) && !mail.isFromElsewhere)
    .flatMap(({ to, answersSame, sameFiles }) => {
      const brought = sameFiles ? "permission.mails.broughtSame" : "permission.mails.wroteBefore";
      const key = answersSame ? "permission.mails.answeredBefore" : brought;
      return to.map((one) => ({ key, to: one }));
    });

/** One sentence for all that came from other conversations. By subject and time the user knows what it was. */
function toldFromElsewhere(mails: readonly PermissionRequest[]): SharedWarning[] {
  const found = mails
    .flatMap(({ mailsBefore = [] }) => mailsBefore)
    .filter((mail) => isUsual(mail) && mail.isFromElsewhere)
    .sort((one, other) => other.at - one.at);
  const to = distinct(found.flatMap((mail) => mail.to));
  const subject = tellNames(distinct(found.map((mail) => mail.subject)));
  return found.slice(0, 1).map((latest) => ({
    isGrave: false,
    text: sentenceFor(tellOfMail({ ...latest, to, subject }, getDateLocale())) ?? "",
  }));
}

interface SharedWarning {
  readonly text: string;
  readonly isGrave: boolean;
}

/**
 * The warnings of several mails' cards, most of which are out of view when all are answered at once: each is said once, with
 * the mails that it means.
 */
export function sharedWarnings(mails: readonly PermissionRequest[]): SharedWarning[] {
  const found = mails.flatMap((mail) =>
    [doubtsAboutEarlier, warningsOf, earlierOnes].flatMap((warn) =>
      warn(mail).map((warning) => ({ mail, warning })),
    ),
  );
  const kinds = new Map<string, typeof found>();
  for (const one of found) {
    const kind = JSON.stringify([one.warning.key, one.warning.params]);
    kinds.set(kind, [...(kinds.get(kind) ?? []), one]);
  }
  const shared = [...kinds.values()].flatMap((all) => {
    const isGrave = all.some(({ warning }) => warning.isGrave);
    const to = distinct(all.flatMap(({ warning }) => warning.to ?? []));
    const meant = distinct(all.map(({ mail }) => mail));
    return all.slice(0, 1).map(({ warning }) => ({
      isGrave,
      text:
        to.length > 0
          ? sentenceOf({ ...warning, to: tellNames(to) })
          : toldOfMails(sentenceOf(warning), meant, mails.length),
    }));
  });
  return [...shared, ...toldFromElsewhere(mails)];
}

/** A sentence that is true of some mails, or of all of them. */
const toldOfMails = (text: string, meant: readonly PermissionRequest[], count: number): string =>
  meant.length === count ? text : t("permission.mails.only", { text, to: namesOf(meant) });

export const namesOf = (mails: readonly PermissionRequest[]): string =>
  tellNames(mails.map(({ input }) => showHiddenSigns(mailRecipients(input ?? {}))));

/** Marks what a card says of an attached file with the file's name. */
export function ofFile(name: string, contents: HTMLElement): HTMLElement {
  contents.dataset.file = name;
  return contents;
}

/** What nobody sees who opens the files attached to these mails, as the mails' own `cards` learn of it. */
export function fileWarnings(
  mails: readonly PermissionRequest[],
  cards: readonly HTMLElement[],
  draw: (warning: SharedWarning) => HTMLElement,
): HTMLElement {
  const host = el("div", "assistant-prompt-files");
  const tell = () => {
    const found = new Map<string, { isGrave: boolean; meant: PermissionRequest[] }>();
    for (const [index, mail] of mails.entries()) {
      const files = [...(cards[index]?.querySelectorAll<HTMLElement>("[data-unseen]") ?? [])];
      // A line for each of twenty photos would push the buttons out of sight.
      const kinds = new Map<string, HTMLElement[]>();
      for (const file of files) {
        const kind = `${file.matches(".is-grave")} ${file.dataset.unseen}`;
        kinds.set(kind, [...(kinds.get(kind) ?? []), file]);
      }
      for (const alike of kinds.values()) {
        const names = tellNames(distinct(alike.map(({ dataset }) => dataset.file ?? "")));
        const text = t("permission.mails.only", { to: names, text: alike[0]?.dataset.unseen });
        const { meant } = found.get(text) ?? { meant: [] };
        const isGrave = alike.some((file) => file.matches(".is-grave"));
        found.set(text, { isGrave, meant: [...meant, mail] });
      }
    }
    host.replaceChildren(
      ...[...found].map(([text, { isGrave, meant }]) =>
        draw({ text: toldOfMails(text, meant, mails.length), isGrave }),
      ),
    );
  };
  const changes = new MutationObserver(tell);
  for (const card of cards) changes.observe(card, { attributeFilter: ["data-unseen"], subtree: true });
  tell();
  return host;
}
