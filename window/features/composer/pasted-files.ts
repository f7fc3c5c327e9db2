import { formatDate, i18n } from "#window/lib";

/** The platform's name for a picture on the clipboard, which says nothing. */
const isUnnamedImage = ({ type, name }: File) =>
  type.startsWith("image/") && /^image(\.\w+)?$/i.test(name);

const digits = (value: number) => String(value).padStart(2, "0");

function screenshotName({ name, type }: File, time: Date): string {
  const day = formatDate(time.toISOString());
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map(digits).join(".");
  const extension = name.includes(".")
    ? name.slice(name.lastIndexOf("."))
    : `.${type.split("/")[1] || "png"}`;
  return `${i18n.t("composer:composer.screenshot")} ${day} ${clock}${extension}`;
}

/** The files of a paste; pictures without a name of their own are called screenshots. */
export function pastedFiles(clipboard: DataTransfer | null, time = new Date()): File[] {
  return [...(clipboard?.files ?? [])].map((file) => {
    if (!isUnnamedImage(file)) return file;
    const { type, lastModified } = file;
    return new File([file], screenshotName(file, time), { type, lastModified });
  });
}
