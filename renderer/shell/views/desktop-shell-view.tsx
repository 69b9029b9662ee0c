export default function DesktopShellView() {
  return null;
}
