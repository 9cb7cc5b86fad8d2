import { readFile, stat } from "node:fs/promises";
import { decoderOf, encodingOf, knownEncoding } from "../../shared/charsets/index.ts";

/** Larger ones are read by scripts, which see how they are written. */
const MAX_BYTES = 32 * 1024 * 1024;
/** The engine shows no more of a line. */
const SHOWN_LINE = /^(\d+): (.*?)((?:\.\.\.)? ?\(line truncated[^()]*\))?$/;
const MOST_SIGNS = 2000;
const BROKEN = "\ufffd";

/**
 * What the engine has read of a file in another encoding, which it takes for UTF-8: with the words that stand there. `note` is
 * for the model, which may write to the file.
 */
export async function decodeRead(
  output: string,
  file: string,
): Promise<{ readonly output: string; readonly note: string } | null> {
  if (!output.includes(BROKEN) || (await stat(file)).size > MAX_BYTES) return null;
  const bytes = await readFile(file);
  const encoding = knownEncoding(bytes) ?? encodingOf(bytes);
  if (encoding === "utf-8") return null;
  const lines = decoderOf(encoding)(bytes).split(/\r\n|[\r\n]/);
  const shown = output.split("\n").map((given) => {
    const [, number = "", , cut = ""] = (given.includes(BROKEN) && SHOWN_LINE.exec(given)) || [];
    const line = lines[Number(number) - 1];
    return number && line !== undefined
      ? `${number}: ${cut ? line.slice(0, MOST_SIGNS) + cut : line}`
      : given;
  });
  return {
    output: shown.join("\n"),
    note: `[Tovix: this file is no UTF-8 but ${encoding}, and is shown decoded. For a script, \`iconv -f ${encoding} -t UTF-8\` makes it UTF-8, and \`iconv -f UTF-8 -t ${encoding}\` turns what the script writes back: Node.js by itself may lose signs.]`,
  };
}
