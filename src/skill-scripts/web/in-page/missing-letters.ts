/** Those that no typeface of the computer has. An icon of a typeface that the page brings along has a code for private use. */
export function lettersShownAsBoxes(): string[] {
  const canvas = document.createElement("canvas");
  [canvas.width, canvas.height] = [24, 24];
  const context = canvas.getContext("2d", { willReadFrequently: true });
  const drawn = (letter: string) => {
    if (!context) return letter;
    context.clearRect(0, 0, 24, 24);
    context.font = "16px sans-serif";
    context.fillText(letter, 2, 18);
    return context.getImageData(0, 0, 24, 24).data.join();
  };
  // No letter has this code.
  const box = drawn("\u0378");
  return [...new Set(document.body.textContent)].filter(
    (letter) => /[^\s\p{Co}\p{Cf}]/u.test(letter) && drawn(letter) === box,
  );
}
