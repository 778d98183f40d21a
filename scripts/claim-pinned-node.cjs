// Loaded into npm while it installs the packages. npm leaves out optional packages that don't support
// the Node it runs on, and some of the project's tools come as such packages. They run on the pinned
// Node, whichever one runs npm.
Object.defineProperty(process, "version", { value: process.env.TESSARY_PINNED_NODE });
