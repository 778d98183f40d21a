// React marks each component that it draws on the timeline of the browser's developer tools, which
// nobody looks at here. With thousands of components, that takes longer than drawing them. React asks
// for these two functions only once, when it is loaded.
Reflect.deleteProperty(console, "timeStamp");
Reflect.deleteProperty(console, "createTask");
