import { randomBytes } from "node:crypto";
import path from "node:path";
import {
  MEDIA_RESULTS_FOLDER,
  type MediaResultRecord,
  type SavedMedia,
} from "../../shared/generated-media/index.ts";
import { inLanguage, sendPatiently, statusLine, writeWhole } from "../base/index.ts";
import { downloadHeaders } from "./gateway.ts";
import { localPathOf, readLocalMedia } from "./local-media.ts";
import type { AdapterContext } from "./provider.ts";

const DOWNLOAD_TIMEOUT_MS = { image: 120_000, speech: 180_000, video: 300_000 };
const PAGE_OR_RECORD = /^(?:<!doctype html|<html|\{\s*")/i;

/** The application reads the time back from the name when it looks for a file that has moved. */
const safeName = (nowMs: number) =>
  `${new Date(nowMs).toISOString().replace(/[:.]/g, "-")}-${randomBytes(3).toString("hex")}`;

export async function saveMedia(
  folder: string,
  { prefix, ext, data }: { prefix: string; ext: string; data: Buffer },
  context: AdapterContext,
): Promise<SavedMedia> {
  const file = path.join(folder, `${prefix}-${safeName(context.now())}.${ext}`);
  await writeWhole(file, data);
  return { path: file, bytes: data.length };
}

/** `isLocal` says that the service which named `url` runs on this machine. */
export async function downloadFile(url: string, isLocal: boolean, context: AdapterContext): Promise<Buffer> {
  const { kind, env } = context;
  const file = localPathOf(url);
  if (file && !isLocal) throw new Error(`A service on another machine named a file of this one: ${url}`);
  if (file) return (await readLocalMedia(file, kind === "speech" ? "audio" : kind)).data;
  const request = { url, headers: downloadHeaders(url, env), timeoutMs: DOWNLOAD_TIMEOUT_MS[kind] };
  const answer = await sendPatiently(context, request);
  // A network's login page and some services' errors come with the status 200.
  const start = answer.body.toString("utf8", 0, 200).trim();
  if (answer.ok && !PAGE_OR_RECORD.test(start)) return answer.body;
  const reason = answer.ok ? start : statusLine(answer);
  throw new Error(inLanguage(context, `Download failed: ${reason}`, `下载失败：${reason}`));
}

/** Renamed into place, because the application deletes a record that it cannot parse. */
export async function writeResultRecord(outputFolder: string, record: MediaResultRecord): Promise<void> {
  const file = path.join(outputFolder, MEDIA_RESULTS_FOLDER, safeName(record.createdAt));
  await writeWhole(`${file}.json`, JSON.stringify(record));
}
