/*
 * Finds the files that a command's output names and returns messages about the broken ones. Media
 * listed in `generated_media` elements are judged by their first bytes against the declared type,
 * whatever their age. SVG paths anywhere in the output count only if the file was modified at or
 * after `startedAt`. Both passes resolve relative paths against `folder`.
 */
import { existsSync, statSync } from "node:fs";
import path from "node:path";
import { generatedMediaPaths } from "../../shared/generated-media/index.ts";
import { elementsOf } from "./elements.ts";
import type { Wording } from "./findings.ts";
import { extensionOf, MAGIC, readHead, startsWithAny } from "./structure.ts";
import { checkSvgStructure } from "./svg.ts";

const IMAGE_STARTS = [...MAGIC.png, ...MAGIC.jpg, ...MAGIC.gif, ...MAGIC.webp];
const AUDIO_STARTS = [...MAGIC.mp3, ...MAGIC.wav, ...MAGIC.ogg];
/** Begins only where a word begins: the end of an address or of `assets/logo.svg` is no file of its own. */
const SVG_MENTION =
  /(?<![\p{L}\p{N}_./\\:~*}-])(?:[a-z]:[\\/]|\/(?!\/)|\.\.?[\\/]|generated-assets[\\/])[^"'`<>\s|]{0,1024}?\.svg\b/giu;

/**
 * The `ftyp` of an MP4 stands behind a four-byte length, hence the search at position 4.
 */
const isVideoHead = (head: string) =>
  startsWithAny(head, [...MAGIC.webm, "RIFF"]) || head.startsWith("ftyp", 4);

/** Checks the files that a command has made since `startedAt`. Relative paths count from `folder`. */
export async function checkShellOutput(
  output: string,
  folder: string,
  wording: Wording,
  startedAt: number,
): Promise<string[]> {
  const findings = await checkGeneratedMedia(output, folder, wording);
  if (/\.svg\b/i.test(output)) findings.push(...(await checkWrittenSvgs(output, folder, startedAt)));
  // A drawing that is listed as media and also mentioned as a path can be reported by both passes
  // in the same words, and the set keeps one. Checks that found nothing gave empty strings, which
  // go here.
  return [...new Set(findings)].filter(Boolean);
}

async function checkGeneratedMedia(output: string, folder: string, wording: Wording): Promise<string[]> {
  const findings: string[] = [];
  for (const { attributes, body } of elementsOf(output, "generated_media")) {
    const type = /^\s+type="([^"]*)"/.exec(attributes)?.[1];
    if (type === undefined) continue;
    for (const file of generatedMediaPaths(body))
      findings.push(await checkMediaFile(path.resolve(folder, file), type, wording));
  }
  return findings;
}

async function checkMediaFile(file: string, type: string, wording: Wording): Promise<string> {
  if (!existsSync(file)) return wording.mediaMissing(file);
  const head = await readHead(file);
  // The two falsy values differ: null is a file that could not be read and brings no message,
  // while an empty string is a file of no bytes and does.
  if (!head) return head === null ? "" : wording.mediaEmpty(file);
  if (type === "image" && extensionOf(file) === ".svg") return checkSvgStructure(file);
  if (type === "image") return startsWithAny(head, IMAGE_STARTS) ? "" : wording.notImage(file);
  if (type === "audio" || type === "speech")
    return startsWithAny(head, AUDIO_STARTS) ? "" : wording.notAudio(file, type);
  return type === "video" && !isVideoHead(head) ? wording.notVideo(file) : "";
}

/** A drawing that the output merely names, as `cat` and `find` do, is none of this command's work. */
async function checkWrittenSvgs(output: string, folder: string, startedAt: number): Promise<string[]> {
  // The set holds resolved paths, so `./a.svg` and the same file by its absolute path are checked
  // once.
  const mentioned = new Set(output.match(SVG_MENTION)?.map((mention) => path.resolve(folder, mention)));
  const written = [...mentioned].filter(
    (file) => (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) >= startedAt,
  );
  return Promise.all(written.map(checkSvgStructure));
}
