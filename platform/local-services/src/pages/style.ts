/** The one stylesheet of the service's pages. */
export const STYLE = `
:root {
  color-scheme: light dark;
  --ground: light-dark(#f4f5f9, #101218);
  --card: light-dark(#fff, #191c25);
  --line: light-dark(#dfe2ec, #2d3240);
  --text: light-dark(#1a1d29, #eceef5);
  --quiet: light-dark(#5d6478, #9aa1b5);
  --accent: light-dark(#3a4ad9, #8d9aff);
  --on-accent: light-dark(#fff, #12141c);
  --wash: light-dark(#eef0ff, #23283d);
  --error: light-dark(#b3261e, #ffb4ab);
  --error-wash: light-dark(#fdeceb, #3a1f1e);
}
* { box-sizing: border-box; }
body {
  margin: 0; min-height: 100vh; padding: 24px 16px;
  display: flex; flex-direction: column; align-items: center; justify-content: center; gap: 20px;
  background: var(--ground); color: var(--text);
  font: 15px/1.5 system-ui, -apple-system, "Segoe UI", Roboto, "Noto Sans", sans-serif;
}
header { display: flex; align-items: center; gap: 10px; }
header .name { font-weight: 650; font-size: 18px; letter-spacing: -0.01em; }
header .place {
  padding: 2px 9px; border-radius: 99px; background: var(--wash); color: var(--accent);
  font-size: 12px; font-weight: 550;
}
main {
  width: 100%; max-width: 420px; padding: 32px;
  background: var(--card); border: 1px solid var(--line); border-radius: 16px;
  box-shadow: 0 1px 2px rgb(0 0 0 / 4%), 0 12px 32px rgb(0 0 0 / 6%);
}
main:has(.wide) { max-width: 680px; }
footer { max-width: 420px; color: var(--quiet); font-size: 12.5px; text-align: center; }
h1 { margin: 0 0 6px; font-size: 22px; line-height: 1.25; font-weight: 650; letter-spacing: -0.015em; }
h2 { margin: 28px 0 10px; font-size: 15px; font-weight: 600; }
p { margin: 0 0 18px; color: var(--quiet); overflow-wrap: anywhere; }
a { color: var(--accent); text-underline-offset: 2px; }
form { margin: 0; }
label { display: block; margin: 0 0 14px; font-size: 13.5px; font-weight: 550; }
label small { color: var(--quiet); font-weight: 400; }
input {
  display: block; width: 100%; margin-top: 5px; padding: 10px 12px;
  background: var(--card); color: var(--text); border: 1px solid var(--line); border-radius: 9px;
  font: inherit; font-weight: 400; font-size: 15px;
}
button, .button {
  display: block; width: 100%; padding: 11px 16px; border: 1px solid transparent; border-radius: 9px;
  background: var(--accent); color: var(--on-accent);
  font: inherit; font-weight: 600; text-align: center; text-decoration: none; cursor: pointer;
}
button:hover, .button:hover { filter: brightness(1.08); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
.plain, .account { background: none; color: var(--text); border-color: var(--line); }
.plain:hover, .account:hover { background: var(--wash); filter: none; }
.account { display: flex; align-items: center; gap: 12px; margin-bottom: 10px; text-align: left; }
.account .initial {
  flex: none; display: grid; place-items: center; width: 34px; height: 34px; border-radius: 50%;
  background: var(--wash); color: var(--accent); font-weight: 650;
}
.account .email { min-width: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.other { margin: 20px 0 0; font-size: 14px; text-align: center; }
.error {
  margin: 0 0 16px; padding: 10px 12px; border-radius: 9px;
  background: var(--error-wash); color: var(--error); font-size: 14px;
}
dl { margin: 0 0 20px; }
dl div {
  display: flex; justify-content: space-between; gap: 16px; padding: 10px 0;
  border-bottom: 1px solid var(--line);
}
dt { color: var(--quiet); }
dd { margin: 0; font-weight: 550; text-align: right; font-variant-numeric: tabular-nums; }
.plans { display: grid; grid-template-columns: repeat(auto-fit, minmax(170px, 1fr)); gap: 12px; }
.plan {
  display: flex; flex-direction: column; padding: 16px;
  border: 1px solid var(--line); border-radius: 12px;
}
.plan.current { border-color: var(--accent); background: var(--wash); }
.plan h3 { margin: 0; font-size: 15px; font-weight: 600; }
.plan .price { margin: 4px 0 8px; color: var(--text); font-size: 24px; font-weight: 650; }
.plan .price small { color: var(--quiet); font-size: 13px; font-weight: 400; }
.plan ul { flex: 1; margin: 0 0 14px; padding: 0 0 0 16px; color: var(--quiet); font-size: 13px; }
.plan .state { padding: 11px 0; font-weight: 600; text-align: center; }
.done {
  display: grid; place-items: center; width: 52px; height: 52px; margin: 0 0 16px; border-radius: 50%;
  background: var(--wash); color: var(--accent); font-size: 26px;
}
`;
