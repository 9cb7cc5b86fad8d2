const READ_WHOLE =
  'No search knows who "the mayor\'s wife" is. Read all that is left as somebody who wants to find out who or what was taken out, and take out what tells it, too.';

/** Letters of a text that is shown at once. */
const MOST_SHOWN = 8000;

/** Asks the model to read what is left once a name or a secret has gone, and shows it. A longer text it has to fetch from `file`. */
export const leftToRead = (text: string | null, file: string) =>
  text !== null && text.length <= MOST_SHOWN
    ? { readWhole: READ_WHOLE, textLeft: text }
    : { readWhole: `${READ_WHOLE} "$TOVIX_EXTRACT_SCRIPT" --text shows it, of ${file}.` };
