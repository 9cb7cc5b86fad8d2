import { t } from "../base/index.ts";

/** What the files of the data folder hold, by how their path ends. Their names mean nothing to the user. */
const CONTENTS: readonly (readonly [pattern: RegExp, key: string])[] = [
  [/\/session-summaries\/[^/]+$/, "storedFile.conversationSummary"],
  [/\/(?:memory-\w+|procedure-cards|learned-conventions)\/[^/]+$/, "storedFile.memory"],
  [/\/projects\.json$/, "storedFile.workspaces"],
  [/\/(?:deleted-)?sessions[\w.-]*\.json$/, "storedFile.conversations"],
  [/\/scheduled-tasks\.json$/, "storedFile.schedules"],
  [/\/skills-state\.json$/, "storedFile.skills"],
  [/\/(?:model-\w+|media-provider-settings|search-settings)\.json$/, "storedFile.models"],
  [/\/permission-settings\.json$/, "storedFile.permissions"],
  [/\/(?:app-preferences|notification-settings|engine-settings)\.json$/, "storedFile.preferences"],
  [/\/mail-accounts\.json$/, "storedFile.mail"],
  [/\/web-system-credentials\.json$/, "storedFile.logins"],
  [/\/account-state\.json$/, "storedFile.account"],
  [/\/mobile-\w+\.json$/, "storedFile.phones"],
  [/\/public-hooks\.json$/, "storedFile.hooks"],
  [/\/usage-daily-local\.json$/, "storedFile.usage"],
  [/\/workspace-apps\.json$/, "storedFile.apps"],
];

/** The file as a sentence names it: by what it holds, and by its name for whoever looks for it. */
export function storedFileLabel(path: string, name: string): string {
  const found = CONTENTS.find(([pattern]) => pattern.test(path.replaceAll("\\", "/")));
  return found ? t("storedFile.named", { what: t(found[1]), file: name }) : name;
}
