/*
 * Lists the fields of a PDF form, or fills them from a JSON file and writes a copy. Listing joins
 * each field's state with the label printed next to its boxes. Filling first sets all values in
 * the form, then draws them, as a reader shows the drawing and not the value. Only then may the
 * form be flattened, because that turns the drawings into page content and removes the fields. A
 * wrong name or value ends the call before anything is written.
 */
import {
  PDFCheckBox,
  type PDFDict,
  type PDFDocument,
  PDFDropdown,
  type PDFField,
  PDFHexString,
  PDFName,
  PDFOptionList,
  PDFRadioGroup,
  PDFString,
  PDFTextField,
} from "pdf-lib";
import * as z from "zod";
import { withOrderSigns } from "../../../shared/text-direction/index.ts";
import { type Environment, errorText } from "../../base/index.ts";
import { lengthsOf } from "../lengths-of-answers.ts";
import { hasReversedLetter } from "../look.ts";
import { officeCommand, readJson, refusal, writeOutput } from "../office-call.ts";
import { fitInto, type Picture, pictureOfText, TEXT_AS_PICTURE } from "../picture.ts";
import { numbersWithBlanks } from "../templates/numbers-turned.ts";
import { settleComments } from "./comments.ts";
import type { Drawing } from "./drawing.ts";
import { embedOverlays, loadPdf } from "./existing-pdf.ts";
import { dropPhotoNotes } from "./photo-notes.ts";
import { printedLabels } from "./printed-labels.ts";

const PADDING = 2;
/**
 * Shrinking stops at the smaller one, but a very low field begins below it: one 6 high begins at
 * 4.
 */
const [LARGEST_TYPE, SMALLEST_TYPE] = [11, 5];

const valuesSchema = z.record(z.string(), z.union([z.string(), z.number(), z.boolean()]));
type Value = z.infer<typeof valuesSchema>[string];

export const fillPdfForm = officeCommand(
  ["FORM.pdf", "FORM.pdf VALUES.json OUTPUT.pdf [--flatten] [--uncommented]"],
  async (call) => {
    const { pdf, content } = await loadPdf(call.input(".pdf"), call.env);
    const form = pdf.getForm();
    if (!call.wordsLeft) return { fields: await describeAll(form.getFields(), pdf, content) };

    const values = Object.entries(await readJson(call.input(), valuesSchema));
    const output = call.output(".pdf");
    const filled = values.map(([name, value]) => {
      const field = form.getFieldMaybe(name);
      if (!field) throw refusal("NO_SUCH_FIELD", `The form has no field "${name}".`);
      try {
        setValue(field, value);
      } catch (error) {
        throw refusal("INVALID_VALUE", `${name}: ${errorText(error)}`);
      }
      // Else the library draws it again, in a font without Chinese.
      form.markFieldAsClean(field.ref);
      return { field, text: String(value) };
    });
    await drawValues(pdf, filled, call.env);
    // Read before flattening, which removes the fields. An unticked box counts as empty, too.
    const emptyRequired = form.getFields().filter((field) => field.isRequired() && !stateOf(field).value);
    // Flattened, such a text is left as a picture only. Otherwise the field still has it as its
    // value.
    const isUnread = call.options.flatten && filled.some(({ text }) => hasReversedLetter(text));
    const answer = {
      filled: filled.length,
      ...lengthsOf(Object.fromEntries(values)),
      ...(await numbersWithBlanks(filled.map(({ text }) => text))),
      emptyRequired: emptyRequired.map((field) => field.getName()),
      ...(isUnread && { note: TEXT_AS_PICTURE }),
    };
    if (call.options.flatten) form.flatten();
    dropPhotoNotes(pdf);
    const comments = settleComments(pdf, call.options.uncommented);
    const written = await writeOutput(output, await pdf.save({ updateFieldAppearances: false }));
    return { ...written, ...answer, ...comments };
  },
);

async function describeAll(fields: readonly PDFField[], pdf: PDFDocument, content: Buffer) {
  const pages = pdf.getPages().map(({ node }) => node.Annots()?.asArray() ?? []);
  // All boxes of a field, in the order of the fields. Labels come back in this order, so each
  // field can take its own from the front of the list further down.
  const placed = fields.map((field) =>
    field.acroField.getWidgets().flatMap((widget) => {
      // 0 for a box that no page shows, which is then left out.
      const page = pages.findIndex((all) => all.some((one) => pdf.context.lookup(one) === widget.dict)) + 1;
      const { x, y, width, height } = widget.getRectangle();
      const isTicked = field instanceof PDFCheckBox || field instanceof PDFRadioGroup;
      const value = isTicked && stateOf(field).options && widget.getOnValue()?.decodeText();
      const ownWords = [field.getName(), tooltipOf(field.acroField), tooltipOf(widget), value || ""].join(
        " ",
      );
      return page
        ? [{ page, left: x, right: x + width, bottom: y, top: y + height, isTicked, ownWords }]
        : [];
    }),
  );
  const labels = await printedLabels(content, placed.flat());
  return fields.map((field, index) => {
    const [state, boxes] = [stateOf(field), placed[index] ?? []];
    const own = labels.splice(0, boxes.length);
    const [first] = boxes;
    return {
      name: field.getName(),
      ...own[0],
      ...(own.length > 1 &&
        own.length === state.options?.length && {
          label: undefined,
          optionLabels: own.map(({ label }) => label),
        }),
      ...state,
      required: field.isRequired(),
      ...(first && {
        page: first.page,
        x: Math.round(first.left),
        y: Math.round(pdf.getPage(first.page - 1).getHeight() - first.top),
      }),
    };
  });
}

/** What its author has a reader say of it. */
function tooltipOf({ dict }: { readonly dict: PDFDict }): string {
  const text = dict.lookup(PDFName.of("TU"));
  return text instanceof PDFString || text instanceof PDFHexString ? text.decodeText() : "";
}

/**
 * `options` is there only for fields that take one of several values. Both the check of a new
 * value and the way it is set depend on that.
 */
function stateOf(field: PDFField): { type: string; value?: Value | undefined; options?: string[] } {
  if (field instanceof PDFTextField) return { type: "text", value: field.getText() ?? "" };
  if (field instanceof PDFCheckBox) {
    // Two boxes that both stand for "Yes" are still one checkbox, shown twice. "Yes" and "No" make
    // a choice.
    const options = [...new Set(ticksOf(field).map(({ value }) => value))];
    // Boxes of one name with a value each, of which one can be ticked.
    if (options.length > 1) {
      const value = field.acroField.getValue().decodeText();
      return { type: "choice", value: options.find((one) => one === value), options };
    }
    return { type: "checkbox", value: field.isChecked() };
  }
  if (field instanceof PDFRadioGroup)
    return { type: "choice", value: field.getSelected(), options: field.getOptions() };
  if (field instanceof PDFDropdown || field instanceof PDFOptionList)
    return { type: "choice", value: field.getSelected()[0], options: field.getOptions() };
  return { type: "not fillable" };
}

const ticksOf = (field: PDFCheckBox) =>
  field.acroField.getWidgets().flatMap((widget) => {
    const ticked = widget.getOnValue();
    return ticked ? [{ widget, ticked, value: ticked.decodeText() }] : [];
  });

/**
 * Expects one of the field's options, which `setValue` has checked. Each other box is set to
 * "Off", as nothing else here would untick the one chosen before. Boxes with the same value are
 * ticked together.
 */
function tickOne(field: PDFCheckBox, value: string): void {
  for (const { widget, ticked, value: own } of ticksOf(field)) {
    if (own === value) field.acroField.dict.set(PDFName.of("V"), ticked);
    widget.setAppearanceState(own === value ? ticked : PDFName.of("Off"));
  }
}

/**
 * Options are compared as text, so the number 3 chooses "3". A plain checkbox takes only a real
 * true or false, not the word "true". What is thrown here reaches the user with the field's name
 * before it.
 */
function setValue(field: PDFField, value: Value): void {
  const { type, options } = stateOf(field);
  if (options && !options.includes(String(value))) throw new Error(`expected one of ${options.join(", ")}`);
  if (field instanceof PDFTextField) field.setText(String(value));
  else if (field instanceof PDFRadioGroup || field instanceof PDFDropdown || field instanceof PDFOptionList)
    field.select(String(value));
  else if (field instanceof PDFCheckBox && options) tickOne(field, String(value));
  else if (field instanceof PDFCheckBox && typeof value === "boolean") field[value ? "check" : "uncheck"]();
  else
    throw new Error(
      type === "checkbox" ? "expected true or false" : "signatures and buttons cannot be filled",
    );
}

/** A reader shows a field's stored drawing, not its value. Boxes and radio buttons bring theirs. */
async function drawValues(
  pdf: PDFDocument,
  filled: readonly { field: PDFField; text: string }[],
  env: Environment,
) {
  const overlays = await Promise.all(
    filled
      .filter(({ field }) => !(field instanceof PDFCheckBox || field instanceof PDFRadioGroup))
      .flatMap(({ field, text }) =>
        field.acroField.getWidgets().map(async (widget) => {
          const rectangle = widget.getRectangle();
          // The corners of a rectangle may be stored in either order, which makes its size
          // negative.
          const [width, height] = [Math.abs(rectangle.width), Math.abs(rectangle.height)];
          const hasBorder = Boolean(widget.getAppearanceCharacteristics()?.getBorderColor());
          const textField = field instanceof PDFTextField ? field : null;
          const picture = hasReversedLetter(text)
            ? await pictureOfValue(text, { width, height }, textField?.isMultiline())
            : null;
          const draw = (drawing: Drawing) => {
            // The new drawing replaces the old one together with its border, so that is drawn
            // again, half a point inside the edge.
            if (hasBorder) drawing.rect(0.5, 0.5, width - 1, height - 1).stroke();
            if (picture) drawPicture(drawing, picture, textField?.isMultiline());
            else drawValue(drawing, text, textField);
          };
          return { width, height, text: picture ? "" : text, widget, draw };
        }),
      ),
  );
  // Overlays come back in the order in which they were given, so the index finds the widget.
  (await embedOverlays(pdf, overlays, env)).forEach(({ ref }, index) => {
    overlays[index]?.widget.dict.set(PDFName.of("AP"), pdf.context.obj({ N: ref }));
  });
}

/** The library that draws neither turns nor joins Arabic letters. */
async function pictureOfValue(
  text: string,
  field: { readonly width: number; readonly height: number },
  isMultiline = false,
): Promise<Picture> {
  const [width, height] = [field.width - 2 * PADDING, field.height - PADDING];
  // A field of 100 by 20 leaves 96 by 18, so the type begins at 11 and shrinks by halves. If even
  // the smallest is too large, the picture itself is scaled down.
  for (let size = Math.min(LARGEST_TYPE, height); ; size -= 0.5) {
    const picture = await pictureOfText(
      withOrderSigns(text),
      size,
      "000000",
      isMultiline ? width : undefined,
    );
    if (picture.width <= width && picture.height <= height) return picture;
    if (size <= SMALLEST_TYPE) return { ...picture, ...fitInto(picture, width, height) };
  }
}

function drawPicture(drawing: Drawing, { data, width, height }: Picture, isMultiline = false): void {
  const { page } = drawing;
  // Against the right edge, where such writing begins. Several lines start at the top, a single
  // one is centred in the height.
  drawing.image(data, page.width - PADDING - width, isMultiline ? PADDING : (page.height - height) / 2, {
    width,
  });
}

/** In the largest type that fits. */
function drawValue(drawing: Drawing, text: string, field: PDFTextField | null): void {
  const { width, height } = drawing.page;
  const [isMultiline, boxes] = [field?.isMultiline(), field?.isCombed() && field.getMaxLength()];
  const room = { width: width - 2 * PADDING };
  const fits = () =>
    isMultiline ? drawing.heightOfString(text, room) <= height : drawing.widthOfString(text) <= room.width;
  let size = Math.min(LARGEST_TYPE, height - PADDING);
  // The size is set anew before each check, since the text is measured in the current type. At the
  // smallest size it is drawn even if it doesn't fit.
  for (drawing.fontSize(size); size > SMALLEST_TYPE && !fits(); drawing.fontSize(size)) size -= 0.5;
  const top = isMultiline ? PADDING : (height - drawing.currentLineHeight()) / 2;
  if (!boxes) drawing.text(text, PADDING, top, isMultiline ? { ...room, height } : { lineBreak: false });
  else
    [...text].forEach((character, index) => {
      // Each character is centred in its box: with 4 boxes in a width of 80, the second has its
      // middle at 1.5 × 80 / 4 = 30.
      const left = ((index + 0.5) * width) / boxes - drawing.widthOfString(character) / 2;
      drawing.text(character, left, top, { lineBreak: false });
    });
}
