/** Names the file in which a command leaves what it shows in the conversation, one `ShownData` a line. */
export const SHOWN_DATA_VARIABLE = "TOVIX_SHOWN_DATA";

/** What one run of the script showed. */
export interface ShownData {
  /** The file that it was made from. A later run shows what that file holds by then. */
  readonly file: string;
  readonly blocks: readonly unknown[];
  /** The card of a mail that brings the file says the same, so it need not stand below once that has gone. */
  readonly isToldOnCard?: boolean;
}
