import type { ShellCall } from "../../tools/index.ts";

/** The call as patterns spell it: the program without its folder, and what it does right after it. */
export function spellCall([first = "", ...words]: ShellCall): ShellCall {
  const program = first.replace(/^.*\//, "");
  if (program.toLowerCase() === "rm") return ["rm", ...spellRemoval(words)];
  if (program === "git") return [program, ...withoutGlobalOptions(words)];
  return [program, ...words];
}

/** `-r -f`, `-fR` and `--recursive --force` are all `-rf`. */
function spellRemoval(words: readonly string[]): readonly string[] {
  const options = words.filter((word) => word.startsWith("-"));
  const letters = options.filter((option) => !option.startsWith("--")).join("");
  const isRecursive = /r/i.test(letters) || options.includes("--recursive");
  const isForced = /f/i.test(letters) || options.includes("--force");
  if (!isRecursive) return words;
  return [isForced ? "-rf" : "-r", ...words.filter((word) => !word.startsWith("-"))];
}

/** `git -C folder push` is a push. */
function withoutGlobalOptions(words: readonly string[]): readonly string[] {
  let start = 0;
  while (words[start]?.startsWith("-")) start += /^-[cC]$/.test(words[start] ?? "") ? 2 : 1;
  return words.slice(start);
}
