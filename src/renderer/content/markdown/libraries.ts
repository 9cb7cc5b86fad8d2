import { PALETTES } from "../data/chart-theme.ts";
import type { MathRenderer } from "./math.ts";

/** A library that only some answers need. It is loaded once; one that cannot be loaded is done without. */
export interface Library<Type> {
  /** Null until it was loaded. */
  readonly loaded: Type | null;
  load(): Promise<Type | null>;
}

function createLibrary<Type>(name: string, load: () => Promise<Type>): Library<Type> {
  let loading: Promise<Type | null> | null = null;
  let loaded: Type | null = null;
  return {
    get loaded() {
      return loaded;
    },
    load() {
      loading ??= load().then(
        (library) => {
          loaded = library;
          return library;
        },
        (error: unknown) => {
          console.warn(`[markdown] ${name} could not be loaded:`, error);
          return null;
        },
      );
      return loading;
    },
  };
}

export const mathRenderer = createLibrary<MathRenderer>("The math renderer", async () => {
  const [{ default: katex }] = await Promise.all([
    import("katex"),
    import("katex/contrib/mhchem"),
    import("katex/dist/katex.min.css"),
  ]);
  return katex;
});

export interface DiagramRenderer {
  render(id: string, source: string): Promise<{ svg: string }>;
}

export const diagramRenderer = createLibrary<DiagramRenderer>("The diagram renderer", async () => {
  const { default: mermaid } = await import("mermaid");
  // Its colours are variables of the page's styles, so a drawing follows the theme by itself.
  // Those of bars and lines can't be.
  const plotColorArray = PALETTES.light.map(
    (light, place) => `light-dark(${light}, ${PALETTES.dark[place]})`,
  );
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: "strict",
    theme: "base",
    themeVariables: { plotColorArray },
    // Else it is as wide as the window, and its small letters become smaller in the column of a conversation.
    gantt: { useWidth: 700 },
  });
  return mermaid;
});
