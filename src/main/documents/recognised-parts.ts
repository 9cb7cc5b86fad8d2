/** Stands before whatever was recognised on a picture. */
export const RECOGNISED_NOTE =
  "[Recognised from a picture: letters and digits may be misread, and parts may be missing. Check figures and names against the picture.]";

/** Where the next page, file or part of a prompt begins. */
const NEXT = /\n## Page \d|\nSource file path: |\n==> .+ <==\n|<\/tovix_layer>/;

/** Parts what was recognised on pictures from the rest of a text that the model has read. */
export function recognisedParts(text: string): { recognised: string; rest: string } {
  const [first = "", ...others] = text.split(RECOGNISED_NOTE);
  const parts = others.map((part) => {
    const end = part.search(NEXT);
    return end < 0 ? [part, ""] : [part.slice(0, end), part.slice(end)];
  });
  return {
    recognised: parts.map(([recognised]) => recognised).join("\n"),
    rest: [first, ...parts.map(([, rest]) => rest)].join("\n"),
  };
}
