#error "The library took a header of the application."
