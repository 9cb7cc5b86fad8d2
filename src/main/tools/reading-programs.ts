const READERS = new Set(
  (
    ": [ [[ basename break cat cd cmp continue cut date diff dirname du echo exit export false for grep head ls md5sum " +
    "printf pwd read set sha256sum sleep stat tail test tr true type unset wait wc which"
  ).split(" "),
);

/** Programs and words of the shell that write no file, whatever they are given. Of all others nobody knows. */
export const isReader = (program: string): boolean => READERS.has(program);
