import { readdirSync } from "node:fs";
import path from "node:path";
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import { WORK_FOLDER } from "../../base/index.ts";
import { extractTexts } from "../../documents/index.ts";
import {
  findPrivatePlaces,
  guardPrivatePlaces,
  isWatched,
  leaveToApplication,
  lookBesideJobs,
  noticePrivatePlaces,
  readPagesWith,
} from "../../files/index.ts";
import { guardJobLogs } from "../../process-jobs/index.ts";
import { LaterCovers } from "./later-covers.ts";
import { lineFor, linesForData } from "./shared-surroundings.ts";

/** What comes after the application has ended is open until then. */
const LOOK_MS = 250;
/** Until then, what has the name of a private file is open. */
const MOST_READING_MS = 5000;
const TOP = "/";
/** Each costs a few milliseconds until all are closed. */
const MOST_FILES = 500;

function filesIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
    return entries.flatMap((entry) => (entry.isFile() ? path.join(entry.parentPath, entry.name) : []));
  } catch {
    return [];
  }
}

/** What the user keeps private, without what the application has saved of it, and what jobs write themselves. */
function findFiles(): string[] {
  const { workspaces, places, copies } = findPrivatePlaces(TOP);
  const known = workspaces.filter((folder) => folder !== TOP);
  const isOwn = (place: string) =>
    !copies.includes(place) &&
    known.some((folder) => isPathIn(folder, place)) &&
    !place.split(path.sep).includes(WORK_FOLDER);
  return places.filter(isOwn).flatMap(filesIn).slice(0, MOST_FILES);
}

/** Closes to the jobs what is private, until there are none. */
export function guardJobs(hasJobs: () => boolean): void {
  // All workspaces are looked at from any of them, but for what lies around that one. Nothing private lies around the outermost.
  const [workspace] = findPrivatePlaces(TOP)
    .workspaces.filter((folder) => folder !== TOP)
    .sort((one, other) => one.length - other.length);
  if (!workspace) return;
  const say = (...deed: Parameters<typeof lineFor>) => void process.stdout.write(lineFor(...deed));
  // Closed by itself, a file stays so wherever it is moved, and a job that looks for new files at once doesn't read it first. That
  // comes before the folders are closed, in which the view finds nothing then.
  const files = findFiles();
  for (const file of files) say("file", file);
  const covers = new LaterCovers({
    closeData: (data) => void process.stdout.write(linesForData(data)),
    cover: (place, isFolder) => say(isFolder ? "folder" : "file", place),
    uncover: (place) => {
      for (const opened of [place, ...files.filter((file) => isPathIn(place, file))]) say("open", opened);
    },
  });
  covers.coverAll(workspace);
  leaveToApplication();
  readPagesWith(extractTexts, MOST_READING_MS);
  let endNotice: (() => void) | undefined;
  /**
   * An application that runs puts on the lists what has moved, and the covers follow the lists. One that only starts doesn't do so yet,
   * nor does one that takes none of what runs here for a job.
   */
  const noticeAlone = () => {
    const isAlone = !isWatched();
    lookBesideJobs(workspace, isAlone);
    if (!isAlone) {
      endNotice?.();
      endNotice = undefined;
    } else if (!endNotice) {
      endNotice = guardPrivatePlaces(guardJobLogs);
      void noticePrivatePlaces(workspace);
    }
  };
  noticeAlone();
  setInterval(() => {
    if (!hasJobs()) process.exit();
    noticeAlone();
  }, LOOK_MS);
}
