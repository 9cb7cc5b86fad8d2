declare module "libheif-js/wasm-bundle.js" {
  interface Picture {
    get_width(): number;
    get_height(): number;
    /** The callback gets nothing where the picture is damaged. */
    display(
      target: { data: Uint8ClampedArray; width: number; height: number },
      done: (shown: unknown) => void,
    ): void;
  }
  const libheif: { HeifDecoder: new () => { decode(bytes: Uint8Array): Picture[] } };
  export default libheif;
}
