/** A program's arguments, sorted the way that most programs sort them. */
export interface Arguments {
  /** "-r" for each letter of a group, "--force" for a long one. */
  readonly options: readonly { readonly name: string; readonly value?: string }[];
  readonly operands: readonly string[];
}

/** `withValue` names the options that take a value: it is no operand, and its letters are no options. */
export function readArguments(words: readonly string[], withValue: readonly string[] = []): Arguments {
  const options: { name: string; value?: string }[] = [];
  const operands: string[] = [];
  const rest = words.toReversed();
  const take = (name: string, attached: string) => {
    const value = attached || (withValue.includes(name) ? rest.pop() : undefined);
    options.push(value === undefined ? { name } : { name, value });
  };
  for (let word = rest.pop(); word !== undefined; word = rest.pop()) {
    if (word === "--") return { options, operands: [...operands, ...rest.reverse()] };
    if (word.startsWith("--")) {
      const [name = "", ...value] = word.split("=");
      take(name, value.join("="));
    } else if (word.startsWith("-") && word.length > 1) {
      for (let index = 1; index < word.length; index += 1) {
        const name = `-${word[index]}`;
        const hasValue = withValue.includes(name);
        take(name, hasValue ? word.slice(index + 1) : "");
        if (hasValue) break;
      }
    } else operands.push(word);
  }
  return { options, operands };
}

/** A long option may be cut short, as in `--recur`. */
export function hasOption({ options }: Arguments, ...names: string[]): boolean {
  return options.some(({ name }) =>
    names.some((wanted) => wanted === name || (name.startsWith("--") && wanted.startsWith(name))),
  );
}

export function optionValues({ options }: Arguments, names: readonly string[]): string[] {
  return options.flatMap(({ name, value }) => (value !== undefined && names.includes(name) ? [value] : []));
}

/** Each `-C` leads on from the one before it. */
export const inFolder = (folder: string, place: string): string =>
  !folder || /^[/~$\0]/.test(place) ? place : `${folder}/${place}`;

const GIT_OPTIONS_WITH_VALUE = ["-C", "-c", "--git-dir", "--work-tree", "--namespace", "--config-env"];

/** `git -C folder push origin` is a push in that folder. */
export function readGitCall(words: readonly string[]): {
  folders: string[];
  action: string;
  words: string[];
} {
  let start = 0;
  while (words[start]?.startsWith("-")) start += GIT_OPTIONS_WITH_VALUE.includes(words[start] ?? "") ? 2 : 1;
  const before = readArguments(words.slice(0, start), GIT_OPTIONS_WITH_VALUE);
  const [action = "", ...rest] = words.slice(start);
  const folder = optionValues(before, ["-C"]).reduce(inFolder, "");
  const others = optionValues(before, ["--git-dir", "--work-tree"]).map((place) => inFolder(folder, place));
  return { folders: [...(folder ? [folder] : []), ...others], action, words: rest };
}
