/*
 * Draws seals and pen strokes as SVG on paper, in shadows or on a table, and checks that inkAlone
 * gives back just the ink. The ink is a string of its own: drawn over the paper it makes the
 * photo, and drawn alone it makes the expected result. Only the transparency of the two is
 * compared, not their colours.
 */
import { expect, test } from "vitest";
import { inkAlone } from "./ink-alone.ts";
import { sharp } from "./picture.ts";

/**
 * Below the size at which inkAlone scales down, so its 24 parts are 25 pixels wide each.
 */
const EDGE = 600;
const drawn = (content: string) =>
  sharp()(
    Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${EDGE}" height="${EDGE}">${content}</svg>`),
  );

const fill = (colour: string) => `<rect width="100%" height="100%" fill="${colour}"/>`;
/**
 * Black at .45 leaves the paper 0.55 of its light, just above the 0.5 of DEEPEST_SHADOW. The
 * nearer the two stops, the harder the shadow's edge.
 */
const shadow = (from: string, to: string) =>
  `<linearGradient id="s" x2="1" y2="1"><stop offset="${from}" stop-opacity="0"/><stop offset="${to}" stop-opacity=".45"/></linearGradient>${fill("url(#s)")}`;
const STAR = '<path d="M300 190l65 200-170-124h210l-170 124z" fill="#cd282d"/>';
/**
 * Half the stroke lies outside the radius: 220 reaches 233 and stays inside, while 295 reaches 308
 * and loses 8 pixels at each side of the picture.
 */
const ring = (radius: number) =>
  `<circle cx="300" cy="300" r="${radius}" fill="none" stroke="#cd282d" stroke-width="26"/>`;
/**
 * It touches no rim, so the table shows in all four corners, where inkAlone counts a group as no
 * writing.
 */
const SHEET = '<path d="M40 60L540 30L570 560L70 580Z" fill="#f4f2ea"/>';

test.each([
  { what: "a seal", paper: fill("#f6f4ee"), ink: ring(220) + STAR },
  { what: "a seal that is cut off a little", paper: fill("#f6f4ee"), ink: ring(295) + STAR },
  { what: "a seal in a shadow", paper: fill("#f6f4ee"), ink: ring(220) + STAR, above: shadow("45%", "55%") },
  {
    what: "a pale seal on grey paper",
    paper: fill("#c4c4c0"),
    ink: (ring(220) + STAR).replaceAll("#cd282d", "#b5625f"),
  },
  { what: "a seal on a table", paper: fill("#6e4b32") + SHEET, ink: ring(150) + STAR },
  {
    what: "a name cut out of a solid seal",
    paper: fill("#f6f4ee"),
    ink: '<path fill-rule="evenodd" d="M70 70H530V530H70ZM270 120H330V480H270Z" fill="#cd282d"/>',
  },
  {
    what: "a broad pen that leaves the picture",
    paper: fill("#f6f4ee"),
    ink: '<path d="M-20 400L120 200L220 420L330 190L430 410L620 200" fill="none" stroke="#232226" stroke-width="50"/>',
    above: shadow("0%", "100%"),
  },
])("ink is whole, however broad, and nothing else is left: $what", async ({ paper, ink, above = "" }) => {
  // inkAlone returns a picture that is not opaque unchanged, so this one must have no alpha
  // channel.
  const data = await drawn(paper + ink + above)
    .removeAlpha()
    .png()
    .toBuffer();
  const cut = await inkAlone({ type: "png", data, width: EDGE, height: EDGE }, "a.png");
  // Trimmed to its ink, as the result is. Both are then stretched to 100 by 100, so a pixel more
  // or less at the border hardly shifts them.
  const alone = await drawn(ink).trim({ background: "#0000" }).png().toBuffer();
  const [is, expected] = await Promise.all(
    [cut.data, alone].map((one) =>
      sharp()(one).resize(100, 100, { fit: "fill" }).extractChannel(3).raw().toBuffer(),
    ),
  );
  // Soft edges may differ by up to half of full cover. Fewer than 50 of the 10,000 points may be
  // further off.
  const wrong = is?.filter((cover, place) => Math.abs(cover - (expected?.[place] ?? 0)) > 128).length;
  expect(wrong).toBeLessThan(50);
});

test("a coloured sheet on a lighter table is no ink", async () => {
  const sheet = `${fill("#f0f0f0")}${SHEET.replace("#f4f2ea", "#cda573")}${ring(150)}`;
  const data = await drawn(sheet).removeAlpha().png().toBuffer();
  const cut = await inkAlone({ type: "png", data, width: EDGE, height: EDGE }, "a.png");
  const [, , , cover] = (await sharp()(cut.data).stats()).channels;
  // The ring alone covers about 23% of the square around it. A sheet that was kept as ink would
  // raise the mean well above 30%.
  expect(cover?.mean).toBeLessThan(0.3 * 255);
});
