/** The colours and measures of the application, written out: the page's own styles do not reach in here. */
export const dialogStyles = `
:host {
  all: initial;
  --surface: light-dark(#fffefc, #1e1f1d);
  --panel: light-dark(#efeeea, #151614);
  --raised: light-dark(#ffffff, #262724);
  --line: light-dark(#e3e1da, #30312d);
  --line-strong: light-dark(#cfccc3, #454640);
  --text: light-dark(#23241f, #e9e8e2);
  --text-2: light-dark(#56574f, #b0b0a7);
  --text-3: light-dark(#6a6b62, #93938a);
  --accent: light-dark(#1f6f5c, #4fae93);
  --accent-text: light-dark(#ffffff, #0d1a16);
  --accent-ink: light-dark(#17594a, #8fd4bf);
  --warn: light-dark(#9a5b00, #e0a44a);
  --danger: light-dark(#b3372c, #ec8378);
  --hover: light-dark(rgb(35 36 31 / 5%), rgb(233 232 226 / 5%));
  --selected: light-dark(rgb(35 36 31 / 8.5%), rgb(233 232 226 / 9%));
  font: 400 13px/1.5 "Inter Variable", Inter, system-ui, "Noto Sans CJK SC", "PingFang SC",
    "Microsoft YaHei", "Noto Sans Arabic", sans-serif;
  color: var(--text);
}
* { box-sizing: border-box; }
h2, p { margin: 0; }
svg { inline-size: 16px; block-size: 16px; stroke-width: 1.75; flex: none; display: block; }

dialog {
  padding: 0;
  border: 1px solid var(--line-strong);
  border-radius: 14px;
  background: var(--raised);
  color: var(--text);
  box-shadow: 0 16px 48px rgb(0 0 0 / 18%), 0 2px 6px rgb(0 0 0 / 8%);
  max-inline-size: calc(100vw - 48px);
  max-block-size: calc(100vh - 48px);
  overflow: hidden;
  outline: none;
}
dialog::backdrop { background: rgb(20 20 17 / 28%); }
dialog.nested::backdrop { background: rgb(20 20 17 / 14%); }
@media (prefers-reduced-motion: no-preference) {
  dialog[open] { animation: appear 140ms ease-out; }
  @keyframes appear { from { opacity: 0; transform: translateY(6px); } }
}

h2 { font-size: 14px; font-weight: 600; line-height: 20px; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }

button, input, select { font: inherit; color: inherit; }
button {
  display: inline-flex;
  align-items: center;
  justify-content: center;
  gap: 8px;
  min-block-size: 30px;
  padding: 4px 14px;
  border: 1px solid transparent;
  border-radius: 8px;
  background: none;
  font-weight: 550;
}
button.plain { border-color: var(--line-strong); background: var(--raised); }
button.plain:hover { background: linear-gradient(var(--hover), var(--hover)) var(--raised); }
button.main { background: var(--accent); color: var(--accent-text); }
button.main:hover { background: color-mix(in srgb, var(--accent) 90%, var(--text)); }
button.icon { inline-size: 30px; padding: 0; color: var(--text-2); }
button.icon:hover { background: var(--hover); color: var(--text); }
button:disabled { opacity: 0.45; pointer-events: none; }

input, select {
  block-size: 30px;
  inline-size: 100%;
  min-inline-size: 0;
  padding-inline: 10px;
  border: 1px solid var(--line-strong);
  border-radius: 8px;
  background: var(--surface);
}
input:focus-visible, select:focus-visible { outline-offset: -1px; }
.choice { position: relative; }
.choice select { appearance: none; padding-inline-end: 32px; }
.choice svg { position: absolute; inset-inline-end: 10px; inset-block-start: 7px; color: var(--text-2); pointer-events: none; }
::selection { background: color-mix(in srgb, var(--accent) 28%, transparent); }

footer { display: flex; align-items: center; justify-content: flex-end; flex-wrap: wrap; gap: 8px; }
.problem { color: var(--danger); }

dialog.browser { inline-size: 760px; block-size: 520px; }
.frame {
  display: grid;
  grid-template: "title title" 48px "places main" minmax(0, 1fr) "footer footer" auto / 176px minmax(0, 1fr);
  block-size: 100%;
}
.frame > h2 {
  grid-area: title;
  align-self: center;
  padding-inline: 20px;
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: nowrap;
}
.frame > nav {
  grid-area: places;
  display: flex;
  flex-direction: column;
  gap: 2px;
  padding: 2px 8px 8px 12px;
  overflow-y: auto;
}
.frame > nav:dir(rtl) { padding-inline: 12px 8px; }
.frame > section {
  grid-area: main;
  display: flex;
  flex-direction: column;
  gap: 8px;
  min-block-size: 0;
  padding-inline: 4px 20px;
}
.frame > footer { grid-area: footer; flex-wrap: nowrap; padding: 14px 20px 16px; }

.place {
  flex: none;
  justify-content: flex-start;
  block-size: 32px;
  padding-inline: 8px;
  border-radius: 7px;
  font-weight: 400;
  color: var(--text-2);
}
.place span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.place:hover { background: var(--hover); }
.place[aria-current="location"] { background: var(--selected); color: var(--text); font-weight: 550; }

.path-bar { display: flex; gap: 4px; }
.path-bar [aria-pressed="true"] { background: var(--selected); }
.list {
  flex: 1;
  min-block-size: 0;
  overflow-y: auto;
  padding: 4px;
  border: 1px solid var(--line);
  border-radius: 10px;
  background: var(--surface);
  scrollbar-width: thin;
  scrollbar-color: var(--line-strong) transparent;
}
.list:focus-visible { outline-offset: -1px; }
.row {
  display: flex;
  align-items: center;
  gap: 8px;
  block-size: 32px;
  padding-inline: 8px 10px;
  border-radius: 7px;
  user-select: none;
}
.row svg { color: var(--text-3); }
.row.folder svg { color: var(--accent-ink); }
/* As wide as its text, so that a name in another direction still begins beside its icon. */
.row .name { min-inline-size: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.row time { flex: none; margin-inline-start: auto; font-size: 12px; color: var(--text-3); font-variant-numeric: tabular-nums; }
.row:hover { background: var(--hover); }
.row[aria-selected="true"] { background: var(--selected); }
.row[aria-selected="true"] time { color: var(--text-2); }
.list:focus-visible .active { box-shadow: inset 0 0 0 1px var(--line-strong); }
.empty { padding: 20px 12px; text-align: center; color: var(--text-3); }

.fields { display: grid; grid-template-columns: auto minmax(0, 1fr); align-items: center; gap: 8px 12px; }
.fields label { color: var(--text-2); }
.note {
  flex: 1;
  min-inline-size: 0;
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: nowrap;
  font-size: 12px;
  color: var(--text-3);
}
.note.problem { color: var(--danger); }
/* A long path loses its beginning: its end says which folder it is. */
.note.path { direction: rtl; text-align: left; }
.note.path:dir(rtl) { text-align: right; }

dialog.message { inline-size: 440px; padding: 20px; }
dialog.message[open] { display: flex; flex-direction: column; gap: 20px; }
.message-text { display: flex; gap: 12px; min-block-size: 0; }
.message-text > div { display: flex; flex-direction: column; min-inline-size: 0; }
.message > footer { flex: none; }
.message-text h2, .message-text p { overflow-wrap: anywhere; }
.message-text p {
  margin-block-start: 4px;
  overflow-y: auto;
  white-space: pre-wrap;
  color: var(--text-2);
}
.kind { padding-block-start: 1px; color: var(--accent); }
.kind svg { inline-size: 18px; block-size: 18px; }
.kind.warning { color: var(--warn); }
.kind.error { color: var(--danger); }

dialog.prompt { inline-size: 360px; padding: 20px; }
.prompt input { margin-block-start: 12px; }
.prompt .problem { min-block-size: 18px; margin-block: 4px 8px; font-size: 12px; }
`;
