const SMALL =
  "Zero One Two Three Four Five Six Seven Eight Nine Ten Eleven Twelve Thirteen Fourteen Fifteen Sixteen Seventeen Eighteen Nineteen".split(
    " ",
  );
const TENS = "Twenty Thirty Forty Fifty Sixty Seventy Eighty Ninety".split(" ");

const IRREGULAR_ORDINALS: Record<string, string> = {
  one: "first",
  two: "second",
  three: "third",
  five: "fifth",
  eight: "eighth",
  nine: "ninth",
  twelve: "twelfth",
};

/** A whole number below 10,000 in words, such as "Twenty-one". */
export function englishCardinal(number: number): string {
  const words = inWords(number);
  return words[0] + words.slice(1).toLowerCase();
}

/** The same as an ordinal number, such as "Twenty-first". */
export function englishOrdinal(number: number): string {
  const ordinal = englishCardinal(number).replace(/[a-z]+$/i, (last) => {
    const irregular = IRREGULAR_ORDINALS[last.toLowerCase()];
    return irregular ?? `${last.replace(/y$/, "ie")}th`;
  });
  return ordinal[0]!.toUpperCase() + ordinal.slice(1);
}

function inWords(number: number): string {
  if (number < 20) return SMALL[number]!;
  const [unit, name] =
    number < 100 ? [10, ""] : number < 1000 ? [100, " hundred"] : [1000, " thousand"];
  const count = Math.floor(number / unit);
  const rest = number % unit;
  const head = unit === 10 ? TENS[count - 2]! : inWords(count) + name;
  if (rest === 0) return head;
  return `${head}${unit === 10 ? "-" : " "}${inWords(rest)}`;
}

/** The digits from zero, and the signs for ten, a hundred and a thousand. */
interface Numerals {
  readonly digits: string;
  readonly units: string;
  /** Whether a zero stands for skipped places. */
  readonly writesZero: boolean;
  /** Whether a one is written before ten, a hundred and a thousand. */
  readonly writesOne: boolean;
}

const COUNTING = {
  digits: "零一二三四五六七八九",
  units: "十百千",
  writesZero: true,
  writesOne: true,
};
const JAPANESE = { ...COUNTING, writesZero: false, writesOne: false };
const NUMERALS: Record<string, Numerals> = {
  chineseCounting: COUNTING,
  chineseCountingThousand: COUNTING,
  taiwaneseCounting: COUNTING,
  taiwaneseCountingThousand: COUNTING,
  japaneseCounting: JAPANESE,
  japaneseLegal: { ...JAPANESE, digits: "零壱弐参四伍六七八九", units: "拾百阡", writesOne: true },
  koreanCounting: { ...JAPANESE, digits: "영일이삼사오육칠팔구", units: "십백천" },
  chineseLegalSimplified: { ...COUNTING, digits: "零壹贰叁肆伍陆柒捌玖", units: "拾佰仟" },
  ideographLegalTraditional: { ...COUNTING, digits: "零壹貳參肆伍陸柒捌玖", units: "拾佰仟" },
};

/** A whole number below 10,000 as an East Asian format writes it; undefined for another format. */
export function chineseNumber(number: number, format: string): string | undefined {
  if (!Object.hasOwn(NUMERALS, format)) return undefined;
  const { digits, units, writesZero, writesOne } = NUMERALS[format]!;
  let text = "";
  let skipsPlace = false;
  for (let place = 3; place >= 0; place--) {
    const digit = Math.floor(number / 10 ** place) % 10;
    if (digit === 0) {
      skipsPlace = text !== "";
      continue;
    }
    if (skipsPlace && writesZero) text += digits[0];
    skipsPlace = false;
    if (digit > 1 || place === 0 || writesOne) text += digits[digit];
    if (place > 0) text += units[place - 1];
  }
  // Ten to nineteen begin with ten, not with one ten.
  return digits === COUNTING.digits ? text.replace(/^一十/, "十") : text;
}
