/** Sizes as multiples of the running text's, the same in Word and in PDF. */
export const TYPE_SCALE = { title: 2.3, subtitle: 1.25, small: 0.9 } as const;

/** The foot of a poster is no part of it. */
export const footerSize = (textSize: number) => Math.min(textSize * 0.8, 10);

const HEADINGS = [1.5, 1.22, 1.05];

export const headingScale = (level: number) => HEADINGS[level - 1] ?? 1;

/** Room for a number of two digits, in points. */
export const listIndentOf = (textSize: number) => Math.round(textSize * 2.2);
/** Of the text's size. With less room, a line below a list of large letters looks like its last point. */
export const BELOW_LIST_SHARE = 0.8;
export const CELL_PADDING_POINTS = { across: 8, down: 4.5 } as const;
/** Of the page's height. */
export const MAX_PICTURE_SHARE = 0.42;
/** Of the page's height, too. A table that takes no more stands on one page: nobody can match the halves of a list on two. */
export const WHOLE_TABLE_SHARE = 0.4;

/** Of a row that somebody fills in by hand. */
export const WRITTEN_ROW_POINTS = 26;
