// Loaded before the scripts that set the project up, so that a Node which can't even read those says
// what to do. It must stay readable for old versions.
const oldest = parseInt(require("../package.json").engines.node.replace(/\D+/, ""), 10);

if (parseInt(process.versions.node, 10) < oldest) {
  console.error(
    `Tessary needs Node ${oldest} or newer, and this is Node ${process.versions.node}.`,
  );
  process.exit(1);
}
