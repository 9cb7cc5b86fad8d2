/*
 * Blurred shadows come through masks, of which only what is bright lets colour through. The library leaves that to a filter of the
 * browser. A canvas outside of one has none, and each shadow would fill its box.
 */

interface Pixels {
  readonly data: Uint8ClampedArray;
}

interface MaskContext {
  drawImage(picture: MaskCanvas, ...place: number[]): void;
  getImageData(x: number, y: number, width: number, height: number): Pixels;
  putImageData(pixels: Pixels, x: number, y: number): void;
  save(): void;
  restore(): void;
  fillStyle: unknown;
  strokeStyle: unknown;
}

interface MaskCanvas {
  readonly width: number;
  readonly height: number;
  getContext(kind: "2d"): MaskContext;
}

interface MaskFactories {
  readonly canvasFactory: {
    create(width: number, height: number): { canvas: MaskCanvas; context: MaskContext };
  };
  readonly filterFactory: { addLuminosityFilter(map?: ArrayLike<number>): string };
}

/** How much of each colour the eye takes for brightness. */
const [RED, GREEN, BLUE] = [0.3, 0.59, 0.11];

/** For all that is drawn of a document. */
export function drawSoftMasks(document: {
  readonly canvasFactory: object;
  readonly filterFactory: object;
}): void {
  const { canvasFactory, filterFactory } = document as MaskFactories;
  const create = canvasFactory.create.bind(canvasFactory);
  let asMask: ((picture: MaskCanvas) => MaskCanvas) | null = null;
  // The library asks for the filter right before it draws the mask.
  filterFactory.addLuminosityFilter = (map) => {
    asMask = (picture) => {
      const { width, height } = picture;
      const { canvas, context } = create(width, height);
      const pixels = picture.getContext("2d").getImageData(0, 0, width, height);
      const { data } = pixels;
      for (let at = 0; at < data.length; at += 4) {
        const colour = RED * (data[at] ?? 0) + GREEN * (data[at + 1] ?? 0) + BLUE * (data[at + 2] ?? 0);
        const brightness = Math.round((colour * (data[at + 3] ?? 0)) / 255);
        data[at + 3] = map?.[brightness] ?? brightness;
      }
      context.putImageData(pixels, 0, 0);
      return canvas;
    };
    return "none";
  };
  canvasFactory.create = (width, height) => {
    const made = create(width, height);
    const { context } = made;
    keepStyles(context);
    const draw = context.drawImage.bind(context);
    context.drawImage = (picture, ...place) => {
      const shown = asMask?.(picture) ?? picture;
      asMask = null;
      draw(shown, ...place);
    };
    return made;
  };
}

/** After `restore`, this canvas paints in the earlier colour, but still names the later one, in which a mask would begin. */
function keepStyles(context: MaskContext): void {
  const saved: (readonly [fill: unknown, stroke: unknown])[] = [];
  const [save, restore] = [context.save.bind(context), context.restore.bind(context)];
  context.save = () => {
    saved.push([context.fillStyle, context.strokeStyle]);
    save();
  };
  context.restore = () => {
    restore();
    const styles = saved.pop();
    if (styles) [context.fillStyle, context.strokeStyle] = styles;
  };
}
