// Runs after each installation of packages. Mends faults of pdf.js in all its copies that are used.
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

const NOTICE = "/* Changed for Tessary by scripts/mend-pdfjs.mjs. */\n";

/** The faults of the workers, each with the code that takes its place. They fit minified code, too. */
const WORKER_FAULTS = [
  // A PDF may say what the characters of a font mean, and TeX then lists only those that the font's
  // own names leave open. pdf.js ignores these names as soon as there is a list, which loses "fi" and
  // "fl". With this change it fills the gaps of the list from them.
  {
    fault:
      /(function adjustType1ToUnicode\((\w+),.*?)if ?\(\2\.hasIncludedToUnicodeMap\) ?(?:\{\s*return;\s*\}|return;)(.*?)\2\.toUnicode\.amend\((\w+)\)/s,
    mended:
      "$1$3$2.hasIncludedToUnicodeMap ? ($2.fallbackToUnicode ??= $4) : $2.toUnicode.amend($4)",
  },
  // pdf.js collects the characters of Arabic and Hebrew from left to right and reverses the whole text
  // afterwards. The letters of a ligature are in reading order, so they are reversed here beforehand.
  {
    fault:
      /(saveLastChar\((\w+)\)\) ?\{[^}]*\}\s*(?:if \(!intersector\) \{\s*|\w+\|\|)\w+\.str\.push\()\2\)/,
    mended: String.raw`$1/^[\u0590-\u08ff]{2,}$/.test($2) ? [...$2].reverse().join("") : $2)`,
  },
  // An annotation's text begins on its first line. pdf.js takes the place of the last one, so that a text
  // of several lines would move down whenever somebody edits it.
  {
    fault: /(\w+) ?= ?Math\.min\(\1, ?(\w+)\.transform\[5\]\)/,
    mended: "$1=$1===Infinity?$2.transform[5]:$1",
  },
  // The same for text that is turned, whose lines lie side by side.
  {
    fault: /(\w+) ?= ?Math\.min\(\1, ?(\w+)\.transform\[4\]\)/,
    mended: "$1=$1===Infinity||$2.transform[0]>0?Math.min($1,$2.transform[4]):$1",
  },
  // pdf.js can't draw every sign into the file, and then leaves that to the reader. A changed text would
  // go on showing its old words.
  {
    fault: /(\w+)\.delete\("RC"\)(?=;\s*\}?\s*\1\.setIfArray\("Rect")/,
    mended: '$1.delete("RC"),$1.delete("AP")',
  },
];

/**
 * Has typed and pasted lines go on in new ones at the edge of the page. Beside that edge, a text moves to
 * the left until a line has room for a date or a name.
 *
 * The browser breaks the lines while somebody types. Here they are read as it shows them: at each input,
 * since a hidden text shows none, and only as many as could be legible on a page. A text that is wider
 * already keeps its lines: they get a little more than their width, which is rounded.
 */
const LINES = String.raw`#typedText = "";
  #beginTyping() {
    this.#typedText = this.#content;
    const [pageWidth, pageHeight] = this.pageDimensions;
    const room = {
      0: (1 - this.x) * pageWidth,
      90: this.y * pageHeight,
      180: this.x * pageWidth,
      270: (1 - this.y) * pageHeight
    }[this.rotation];
    const width = parseFloat(getComputedStyle(this.editorDiv).width) || 0;
    const longest = Math.max(room - 12, (width + 0.02) / this.parentScale, 144);
    this.editorDiv.style.setProperty("--longest-line", longest + "px");
  }
  #breakLines() {
    const isTyping = this.isInEditMode();
    this.editorDiv.contentEditable = true;
    this.#typedText = this.#extractText();
    if (isTyping) return;
    this.editorDiv.contentEditable = false;
    this.#content = this.#typedText;
    this.#setContent();
  }
  #extractText() {
    const lines = [];
    let isLineOpen = false;
    let linePlace;
    const side = this.rotation % 180 === this.parentRotation % 180 ? "top" : "left";
    const range = document.createRange();
    const placeOf = (node, index) => {
      const letter = index + node.nodeValue.slice(index).search(/\S/);
      if (letter < index) return linePlace;
      range.setStart(node, letter);
      range.setEnd(node, letter + 1);
      return range.getBoundingClientRect()[side];
    };
    const readText = (node) => {
      const text = node.nodeValue;
      for (let start = 0, end; start < text.length; start = end) {
        if (!isLineOpen) linePlace = undefined;
        const place = placeOf(node, start);
        const isNewLine = !isLineOpen || place !== (linePlace ?? place);
        linePlace = place;
        let last = start;
        end = text.length;
        while (lines.length < 500 && end - last > 1) {
          const middle = (last + end) >> 1;
          if (placeOf(node, middle) === place) last = middle;
          else end = middle;
        }
        const part = text.slice(start, end).replaceAll(EOL_PATTERN, "");
        if (!isNewLine) lines[lines.length - 1] += part;
        else lines.push(isLineOpen ? part.trimStart() : part);
        isLineOpen = true;
      }
    };
    const read = ({ childNodes }) => {
      for (const child of childNodes) {
        if (child.nodeType === Node.TEXT_NODE) {
          readText(child);
        } else if (child.nodeName === "BR") {
          if (!isLineOpen) lines.push("");
          isLineOpen = false;
        } else {
          const isBlock = /^(DIV|P)$/.test(child.nodeName);
          isLineOpen &&= !isBlock;
          read(child);
          isLineOpen &&= !isBlock;
        }
      }
    };
    read(this.editorDiv);
    return lines.join("\n").trimEnd();
  }
  `;

/** The faults of the editors, which matter to whoever types onto a page. */
const EDITOR_FAULTS = [
  // pdf.js takes each element of a text for a line. But the browser nests lines that are split, and
  // joins two in a line with an element for each.
  {
    fault: /#extractText\(\) \{\s*const buffer = .*?(?=#setEditorDimensions\(\) \{)/s,
    mended: LINES,
  },
  {
    fault:
      /this\.editorDiv\.contentEditable = true;\s*this\._isDraggable = false;\s*this\.div\.remove/,
    mended: "this.#beginTyping();\n    $&",
  },
  {
    fault: /editorDivInput\(event\) \{/,
    mended: `$&
    if (!this.#typedText) this.#beginTyping();
    this.#typedText = this.#extractText();`,
  },
  // Larger letters need more lines, and with the old size the old ones come back.
  {
    fault: /const setFontsize = size => \{/,
    mended: "$&\n      if (!this.isInEditMode()) this.#beginTyping();",
  },
  {
    fault: /this\.#fontSize = size;(?=\s*this\.#setEditorDimensions)/,
    mended: "$&\n      this.#breakLines();",
  },
  {
    fault:
      /(const savedFontsize = this\.#fontSize;.*?undo: )(setFontsize)\.bind\(this, savedFontsize\)/s,
    mended: `const savedContent = this.#content;
    $1() => {
        this.#content = savedContent;
        this.#setContent();
        $2(savedFontsize);
      }`,
  },
  // From then on, each line stays as it is.
  {
    fault: /(const newText = this\.#content = )this\.#extractText\(\)\.trimEnd\(\);/,
    mended: "$1this.#typedText;\n    this.#setContent();",
  },
  // With such spaces, all words of a line would be one.
  {
    fault: /(#deserializeContent\(content\) \{\s*return content)\.replaceAll\(" ", "\\xa0"\)/,
    mended: String.raw`$1.replace(/^ | (?= |$)/gm, "\xa0")`,
  },
  // Where pdf.js pastes, the caret stays before the new words, and lines below the first can vanish.
  // What is dropped would bring lists and tables along, whose lines are no lines of the text.
  {
    fault:
      /(?:static #getNodeContent\(node\)|editorDivPaste\(event\)) \{.*?(?=\s*#setContent\(\) \{)/s,
    mended: `editorDivPaste(event) {
    if (!/^insertFrom(Paste|Drop)$/.test(event.inputType)) return;
    event.preventDefault();
    const text = event.dataTransfer.getData("text").replace(/\\r?\\n$|\\xad/g, "");
    const lines = document.createElement("div");
    lines.innerText = FreeTextEditor.#deserializeContent(text.replace(/[^\\S\\r\\n]/g, " "));
    document.execCommand("insertHTML", false, lines.innerHTML);
  }`,
  },
  {
    fault: /"paste"(?=, this\.editorDivPaste)/,
    mended: '"beforeinput"',
  },
  // A page that is drawn out of sight shows no letters. Its texts would count as empty, and nobody could
  // delete or move them later.
  {
    fault: /(this\.editorDiv\.)innerText(?=\.trim\(\) === "")/,
    mended: "$1textContent",
  },
  // A text has no size while the view is hidden, and would be saved without one.
  {
    fault:
      /(let rect;\s*if \(this\.isAttachedToDOM\) \{\s*rect = this\.div\.getBoundingClientRect\(\);)(?=\s*\} else)/,
    mended: "$1\n      if (rect.width === 0) return;",
  },
  // pdf.js stores a text only when its typing ends. To save it earlier, one would have to end the
  // typing, which moves the focus. With these two changes the stored text is the one on the page.
  {
    fault: /(#serializeContent\(\) \{\s*return )this\.#content\./,
    mended: "$1(this.isInEditMode() ? this.#typedText : this.#content).",
  },
  {
    fault: /(return this\.serializeDeleted\(\);\s*\}\s*)(const color = [^;]*this\.editorDiv)/,
    mended: "$1if (this.isInEditMode()) this.#setEditorDimensions();\n    $2",
  },
  // A text in the file that has lost all its letters would stay there.
  {
    fault:
      /if \(this\.isEmpty\(\)(\) \{\s*return null;\s*\}\s*if \(this\.deleted)(?=\) \{\s*return this\.serializeDeleted\(\);\s*\}\s*(?:if \(this\.isInEditMode[^;]*;\s*)?const color = [^;]*this\.editorDiv)/,
    mended:
      "if (this.isEmpty() && !(this.annotationElementId && this.editorDiv)$1 || this.isEmpty()",
  },
  // pdf.js keeps the editors of a page in reading order. Moving one in the DOM takes its caret away.
  {
    fault: /(moveEditorInDOM\(editor\) \{\s*if \(!editor\.isAttachedToDOM)\)/,
    mended: "$1 || editor.isInEditMode())",
  },
  // Whoever looks something up in another window goes on typing when they come back.
  {
    fault: /(focusout\(event\) \{\s*if \(!this\._focusEventsAllowed \|\| !this\.isAttachedToDOM)\)/,
    mended: "$1 || event.target === document.activeElement)",
  },
  // Whoever types, scrolls to a page that isn't drawn yet and then leaves the tool could pick none any more.
  {
    fault: /this\._uiManager\.currentLayer(?=\.div\.focus\()/,
    mended: "$&?",
  },
  // Whoever undoes a text while typing it removes its bar before the bar has all its buttons.
  {
    fault: /this\._editToolbar(?=\.addButton\("(?:comment|delete)")/g,
    mended: "$&?",
  },
  // Ctrl+S and Ctrl+P would end the typing, and what is typed next would be lost.
  {
    fault: /\[\["ctrl\+s", "mac\+meta\+s", [^\]]*\], proto\.commitOrRemove, \{[^}]*\}\], /,
    mended: "",
  },
  // The Tab key would end the typing, too. As in pasted words, a tab becomes a space.
  {
    fault: /(?=\[\["ctrl\+Enter", "mac\+meta\+Enter"\], proto\.commitOrRemove\])/,
    mended: `[["Tab"], () => document.execCommand("insertText", false, " "), {
      checker: (_, event) => !event.isComposing
    }], `,
  },
  // A click beside a text that is being typed would only end it. What is typed next would be lost, or
  // land in that text after the Enter key.
  {
    fault: /(#allowClick = !editor \|\| editor\.isEmpty\(\));/,
    mended: "$1 || this.#uiManager.getMode() === AnnotationEditorType.FREETEXT;",
  },
  // A second finger begins no stroke. pdf.js takes every press for one if the press before ended beside
  // the page, and would ignore the next stroke, or the click that begins a text.
  {
    fault: /if \(this\.#hadPointerDown\) \{\s*this\.#hadPointerDown = false;(?=\s*return;)/,
    mended: "this.#hadPointerDown = false;\n    if (!event.isPrimary) {",
  },
  // Typing goes on when the pages are zoomed, as they are whenever the pane changes its width, and when
  // one is drawn anew. An empty text goes when it is left.
  {
    fault: /(onScaleChanging\(\{\s*scale\s*\}\) \{\s*)this\.commitOrRemove\(\);\s*/,
    mended: "$1",
  },
  {
    fault:
      /(update\(\{\s*viewport\s*\}\) \{\s*)this\.#uiManager\.commitOrRemove\(\);\s*this\.#cleanup\(\);\s*/,
    mended: "$1",
  },
  // The space bar would begin a text in the middle of the view whenever somebody types without a
  // caret. The Enter key still does, for those who use no mouse.
  {
    fault: /\[\["Space"\], proto\.addNewEditorFromKeyboard, .*?(?=\[\["Escape"\])/s,
    mended: "",
  },
  // Pages can have a unit of their own, by which everything on them is larger.
  {
    fault: /(get parentScale\(\) \{\s*return this\._uiManager\.viewParameters\.realScale);/,
    mended: "$1 * (this.parent?.viewport.userUnit ?? 1);",
  },
];

const VIEWER_FAULTS = [
  // A page is drawn anew when it is zoomed. Hiding what has the caret meanwhile would lose letters.
  {
    fault: /(if \(((?:annotation|annotationEditor|xfa)LayerNode))\)/g,
    mended: "$1 && !$2.contains(document.activeElement))",
  },
  // Only the pages that were last in view are kept. Without this one, the typing on it would end.
  {
    fault: /(#destroyFirstView\(\) \{\s*const firstView = )this\.#buf\.keys\(\)\.next\(\)\.value;/,
    mended: "$1this.#buf.values().find(({ div }) => !div.contains(document.activeElement));",
  },
  // Where a page in view has annotations, pdf.js puts off a picked tool until the page has been drawn
  // anew. On a large plan that takes seconds, and whatever somebody typed or drew by then would be lost.
  {
    fault: /if \(isEditing && idsToRefresh\) \{.*?return;\s*\}(?=\s*\}\s*updater\(\);)/s,
    mended: "",
  },
  // Picking a tool would take the layers away from a page that is still being drawn, and nothing could be
  // typed or drawn there until it is complete. They stay, as they do when the page is zoomed.
  {
    fault: /(RenderingStates\.FINISHED\) \{\s*pageView\.reset\()(?=\);)/,
    mended: `$1{
          keepAnnotationLayer: true,
          keepAnnotationEditorLayer: true,
          keepXfaLayer: true,
          keepTextLayer: true,
          keepCanvasWrapper: true
        }`,
  },
  // A document can be closed while its pages are being opened, and then there is no page to fill, and
  // no failure to report.
  {
    fault: /(const promise = pdfDocument\.getPage\(pageNum\)[^;]*;\s*if \()(!pageView\.pdfPage)/,
    mended: "$1pageView && $2",
  },
  {
    fault: /(?=console\.error\("Unable to initialize viewer")/,
    mended: "if (pdfDocument !== this.pdfDocument) return;\n      ",
  },
];

const FAULTS_BY_FILE = {
  "legacy/build/pdf.worker.mjs": WORKER_FAULTS,
  "build/pdf.worker.min.mjs": WORKER_FAULTS,
  "build/pdf.mjs": EDITOR_FAULTS,
  "web/pdf_viewer.mjs": VIEWER_FAULTS,
};

const pdfjs = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
for (const [name, faults] of Object.entries(FAULTS_BY_FILE)) {
  const file = join(pdfjs, name);
  const code = readFileSync(file, "utf8");
  // The set-up installs the package anew when a mend has changed.
  if (code.startsWith(NOTICE)) continue;
  let changed = NOTICE + code;
  for (const { fault, mended } of faults) {
    if (!fault.test(code)) throw new Error(`${file} has changed: does it still need mending?`);
    changed = changed.replace(fault, mended);
  }
  writeFileSync(file, changed);
}
