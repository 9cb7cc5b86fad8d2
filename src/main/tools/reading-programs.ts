const READERS = new Set(
  "[ basename cat cd cmp date diff dirname du echo for grep head ls md5sum printf read sha256sum stat tail test true wc".split(
    " ",
  ),
);

/** Programs and words of the shell that write no file, whatever they are given. Of all others nobody knows. */
export const isReader = (program: string): boolean => READERS.has(program);
