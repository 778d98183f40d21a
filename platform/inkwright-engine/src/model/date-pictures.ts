// Dates as the fields of word processors write them.

/**
 * Matches a text in quotes, a character behind a backslash, a half of the day, or a part of the date or time.
 * Capital "M" stands for the month.
 */
const PICTURE =
  /'([^']*)'?|\\(.)|(am\/pm)|([dD]{1,4}|M{1,4}|[yY]{1,4}|[hH]{1,2}|m{1,2}|[sS]{1,2})/gi;

/**
 * Writes a moment by a picture such as "d MMMM yyyy", with the names of a language. Without a picture it is the
 * date, or the time, as that language usually has it.
 */
export function dateByPicture(
  moment: Date,
  picture: string | undefined,
  language: string | undefined,
  isTime = false,
): string {
  const locale = localeOf(language);
  const inLocale = (options: Intl.DateTimeFormatOptions) => formatIn(locale, options);
  if (!picture)
    return inLocale(isTime ? { hour: "numeric", minute: "numeric" } : {})
      .format(moment)
      .replace(/\s/g, " ");
  const hasDay = /(?<!d)d{1,2}(?!d)/i.test(picture.replace(/'[^']*'?/g, ""));

  function nameOf(part: "month" | "weekday", width: "long" | "short"): string {
    // Some languages decline the month of a whole date.
    const isDeclined = part === "month" && width === "long" && hasDay;
    const format = inLocale({ [part]: width, ...(isDeclined && { day: "numeric" }) });
    return format.formatToParts(moment).find(({ type }) => type === part)!.value;
  }

  function write(part: string): string {
    const { length } = part;
    const padded = (number: number) => String(number).padStart(Math.min(length, 2), "0");
    switch (part[0]) {
      case "M":
        if (length > 2) return nameOf("month", length === 3 ? "short" : "long");
        return padded(moment.getMonth() + 1);
      case "d":
      case "D":
        if (length > 2) return nameOf("weekday", length === 3 ? "short" : "long");
        return padded(moment.getDate());
      case "y":
      case "Y":
        return String(moment.getFullYear()).slice(length > 2 ? 0 : -2);
      case "h":
        return padded(moment.getHours() % 12 || 12);
      case "H":
        return padded(moment.getHours());
      case "m":
        return padded(moment.getMinutes());
      default:
        return padded(moment.getSeconds());
    }
  }

  return picture.replace(PICTURE, (_, quoted = "", plain = "", half = "", part = "") => {
    if (part) return write(part);
    return half ? (moment.getHours() < 12 ? "AM" : "PM") : quoted + plain;
  });
}

const formats = new Map<string, Intl.DateTimeFormat>();

/** Making one takes far longer than using it. */
function formatIn(locale: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${locale} ${JSON.stringify(options)}`;
  const known = formats.get(key);
  if (known) return known;
  const usual = { numberingSystem: "latn", calendar: "gregory" };
  const format = new Intl.DateTimeFormat(locale, { ...usual, ...options });
  formats.set(key, format);
  return format;
}

/** The language, if there is one of that name. */
function localeOf(language = "en"): string {
  try {
    return Intl.DateTimeFormat.supportedLocalesOf(language)[0] ?? "en";
  } catch {
    return "en";
  }
}
