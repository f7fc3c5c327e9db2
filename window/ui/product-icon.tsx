import { useTheme, type Theme } from "#window/lib";
import dark from "./product-icon-dark.svg";
import light from "./product-icon-light.svg";

/** The program's icon, for the theme in effect unless another is named. */
export function ProductIcon({ size = 56, theme }: { size?: number; theme?: Theme }) {
  const [effective] = useTheme();
  const src = (theme ?? effective) === "light" ? light : dark;
  return <img src={src} alt="" width={size} height={size} draggable={false} />;
}
